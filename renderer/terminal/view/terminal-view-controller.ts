// The state of one terminal's view. If the terminal no longer exists, starts a replacement or removes its tab.

import { createEffect, createSignal, on, onCleanup, onMount } from "solid-js"
import { terminalFontFamily } from "#renderer/kit/style/fonts.ts"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { matchKeybind, parseKeybind } from "#renderer/platform/command/keybind.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { decodeFilePath } from "#renderer/state/file/path.ts"
import { useOpenPath } from "#renderer/state/open-path.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { ServerConnection, serverName } from "#renderer/sync/server/connection.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"
import type { ConnectionStatus } from "#renderer/terminal/connection/connection.ts"
import { createRemote } from "#renderer/terminal/connection/remote.ts"
import type { TerminalList } from "#renderer/terminal/list/terminal-list.ts"
import { TERMINAL_KEYBINDS } from "#renderer/terminal/terminal.ts"
import type { Widget } from "#renderer/terminal/view/widget.ts"

/** Reached after two seconds. Earlier attempts aren't logged, as the server may just be closing with the app. */
const TRIES_BEFORE_WARNING = 4

/** "broken": the widget could not be created. The terminal's program may still run. */
type ViewStatus = ConnectionStatus | { kind: "broken"; cause: unknown }

export function createTerminalView(list: TerminalList, id: string, container: () => HTMLElement) {
  const platform = usePlatform()
  const settings = useSettings()
  const { t } = useLanguage()
  const { server } = useServerSDK()()
  const sdk = useSDK()()
  const remote = createRemote(sdk, server, id)
  const openPath = useOpenPath()
  const { onConnected, recover, ...screen } = list.attach(id)
  const [widget, setWidget] = createSignal<Widget>()
  const [status, setStatus] = createSignal<ViewStatus>({ kind: "connecting" })
  const fontFamily = () => terminalFontFamily(settings.appearance.terminalFont())
  const lifetime = new AbortController()

  onMount(start)
  createEffect(on(fontFamily, (family) => void widget()?.setFont(family), { defer: true }))
  createEffect(() => {
    const terminal = widget()?.terminal
    if (!terminal || !list.focusRequested(id)) return
    const typed = list.consumeFocus()
    terminal.focus()
    if (typed) terminal.input(typed)
  })
  onCleanup(() => {
    // Passes the focus to the terminal that takes this one's place.
    if (container().contains(document.activeElement)) list.requestFocus()
    lifetime.abort()
  })

  async function start() {
    setStatus({ kind: "connecting" })
    try {
      const { startTerminalSession } = await import("#renderer/terminal/view/session.ts")
      const appearance = { container: container(), fontFamily: fontFamily(), inputLabel: t("terminal.input") }
      const handlers = { isShortcut, openLink, onStatus, onTextLost }
      setWidget(await startTerminalSession({ ...appearance, ...screen, ...handlers, remote, signal: lifetime.signal }))
    } catch (cause) {
      console.error("Could not show the terminal", cause)
      setStatus({ kind: "broken", cause })
    }
  }

  async function onStatus(next: ConnectionStatus) {
    if (next.kind === "waiting" && next.tries === TRIES_BEFORE_WARNING)
      console.warn("The terminal is not connected", next.cause)
    if (next.kind === "open") onConnected()
    // In both cases the terminal is usually replaced or removed, and this view with it, so the status isn't shown.
    if (next.kind === "missing") await recover()
    if (next.kind === "exited") await list.removeAllEnded()
    setStatus(next)
  }

  const onTextLost = () => void showToast({ variant: "error", description: t("terminal.textLost") })

  const isShortcut = (event: KeyboardEvent) =>
    Object.entries(TERMINAL_KEYBINDS).some(([command, keybind]) =>
      matchKeybind(parseKeybind(settings.keybinds.get(command) ?? keybind), event)
    )

  function openLink(url: string) {
    const address = URL.parse(url)
    if (address?.protocol !== "file:" || !platform.openLocalFile) return platform.openExternal(url)
    if (ServerConnection.builtin(server)) return platform.openLocalFile(url)
    if (openPath) return openPath(decodeFilePath(address.pathname))
    showToast({ variant: "error", title: t("terminal.fileElsewhere", { computer: serverName(server) }) })
  }

  async function retry() {
    const before = status()
    if (before.kind === "broken") return start()
    setStatus({ kind: "connecting" })
    await list.clone(id)
    setStatus(before)
  }

  return { status, retry, focus: () => widget()?.terminal.focus() }
}
