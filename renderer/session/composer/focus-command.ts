import type { CommandOption } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"

/** The command that focuses the editor from anywhere on the page. */
export function createFocusInputCommand(focus: () => void) {
  const workbench = useShellSidebar()
  const { t } = useLanguage()

  function onSelect() {
    // A document may cover the conversation.
    workbench?.showConversation()
    workbench?.reveal()
    focus()
  }

  return (): CommandOption => ({
    id: "input.focus",
    title: t("command.input.focus"),
    category: t("command.category.view"),
    keybind: "ctrl+l",
    onSelect
  })
}
