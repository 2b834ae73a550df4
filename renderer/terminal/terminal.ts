// The terminals of the current workspace, and the commands that open them. Their views are loaded on demand.

import { type Accessor, createMemo, on } from "solid-js"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { type CommandOption, useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { TERMINAL_PANE_ID } from "#renderer/state/panel/terminal-pane.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"
import { createWorkspaceTerminalSession, type TerminalList } from "#renderer/terminal/list/terminal-list.ts"

/** These keys also work inside a terminal, and never reach its program. */
export const TERMINAL_KEYBINDS = {
  "terminal.toggle": "ctrl+`",
  "terminal.new": "ctrl+shift+`",
  "terminal.next": "ctrl+pagedown",
  "terminal.previous": "ctrl+pageup"
}

export const { provider: TerminalProvider, use: useTerminal } = createSimpleContext({
  name: "Terminal",
  init(): Accessor<TerminalList> {
    const sdk = useSDK()
    const server = useServerSDK()
    const { params, view } = useSessionLayout()
    const list = createMemo(
      on(sdk, (sdk) => {
        const list = createWorkspaceTerminalSession(sdk, params.id)
        // The end of a terminal isn't reported while the event stream is down.
        server().event.listen(({ details }) => details.type === "server.connected" && void list.removeAllEnded())
        return list
      })
    )
    // oxlint-disable-next-line solid/reactivity -- the accessor is handed on, not read
    registerCommands(list, view().terminal)
    return list
  }
})

function registerCommands(list: Accessor<TerminalList>, panel: { opened(): boolean; open(): void; close(): void }) {
  const { t } = useLanguage()

  function open() {
    if (panel.opened()) return
    panel.open()
    // What is typed before the terminal is ready must not go into the message.
    document.getElementById(TERMINAL_PANE_ID)?.focus({ focusVisible: false })
  }

  function show() {
    list().requestFocus()
    open()
  }

  function create() {
    void list().new({ focus: true })
    open()
  }

  function showNeighbour(neighbour: "next" | "previous") {
    list()[neighbour]()
    show()
  }

  const command = (id: keyof typeof TERMINAL_KEYBINDS, onSelect: () => void, disabled = false): CommandOption => ({
    id,
    title: t(`command.${id}`),
    category: t("command.category.terminal"),
    keybind: TERMINAL_KEYBINDS[id],
    disabled,
    onSelect
  })
  const hasNeighbours = () => panel.opened() && list().all().length > 1

  useCommand().register("terminal", () => [
    command("terminal.toggle", () => (panel.opened() ? panel.close() : show())),
    command("terminal.new", create),
    command("terminal.next", () => showNeighbour("next"), !hasNeighbours()),
    command("terminal.previous", () => showNeighbour("previous"), !hasNeighbours())
  ])
}
