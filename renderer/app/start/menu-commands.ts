import { createEffect, createSignal, onCleanup } from "solid-js"
import type { DesktopApi } from "#common/bridge/bridge.ts"
import { COMMANDS_WITHOUT_WINDOW } from "#common/native/desktop-menu.ts"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { useCommand } from "#renderer/platform/command/command.ts"

/**
 * Runs commands from the menu bar of macOS, from its shortcuts, which apply to keys that the page ignores, and from the
 * research browser.
 */
export function MenuCommands(props: { subscribe: DesktopApi["onMenuCommand"] }) {
  const command = useCommand()
  const dialog = useDialog()
  const [waitingId, setWaitingId] = createSignal<string>()
  const isRegistered = (id: string) => command.options.some((option) => option.id === id)

  function run(id: string) {
    const layer =
      document.querySelector('[data-dialog-layer="controlled"]') ?? document.querySelector("[data-dialog-layer]")
    if (!layer || id === "logs.export") return command.trigger(id)
    // An open dialog blocks all other commands. "Close" closes the dialog, unless the user must answer it.
    if (id === "tab.close" && layer.getAttribute("data-dialog-layer") !== "controlled") dialog.close()
  }
  /** A window that was opened for a command gets it before the command is registered. */
  const receive = (id: string) =>
    COMMANDS_WITHOUT_WINDOW.includes(id) && !isRegistered(id) ? setWaitingId(id) : run(id)
  createEffect(() => onCleanup(props.subscribe(receive)))
  createEffect(() => {
    const id = waitingId()
    if (id === undefined || !isRegistered(id)) return
    setWaitingId(undefined)
    run(id)
  })
  return null
}
