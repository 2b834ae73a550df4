import { useLazyDialog } from "#renderer/dialogs/lazy.ts"
import { useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/** Registers the command of a page that has a directory in scope. */
export function useMcpCommand() {
  const show = useLazyDialog()
  const { t } = useLanguage()
  useCommand().register("mcp", () => [
    {
      id: "mcp.toggle",
      title: t("dialog.mcp.title"),
      description: t("command.mcp.toggle.description"),
      category: t("command.category.agent"),
      // Chinese input methods on Linux take Ctrl+; for themselves.
      keybind: "shift+mod+;,mod+;",
      slash: "mcp",
      onSelect: () => show(import("#renderer/dialogs/mcp/mcp-dialog.tsx"), ({ DialogSelectMcp }) => <DialogSelectMcp />)
    }
  ])
}
