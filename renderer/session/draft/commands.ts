import { useMcpCommand } from "#renderer/dialogs/mcp/command.tsx"
import { useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSettingsCommand } from "#renderer/platform/settings/dialog.tsx"
import { usePrompt } from "#renderer/prompt/state/prompt.ts"
import { focusInputCommand } from "../composer/focus-command.ts"
import { usePaletteCommand } from "../palette.tsx"
import type { PromptProjectController } from "./project/controller.ts"

export function useNewSessionCommands(input: { restoreFocus: () => void; project: PromptProjectController }) {
  const [prompt, { t }] = [usePrompt(), useLanguage()]
  useSettingsCommand()
  useMcpCommand()
  // A new conversation has no panel to show a file in: the file joins its first message.
  usePaletteCommand((path) => prompt.context.add({ type: "file", path }))

  useCommand().register("new-session", () => [
    focusInputCommand(t, input.restoreFocus),
    {
      id: "project.select",
      title: t("session.new.project.search"),
      category: t("command.category.project"),
      keybind: "mod+shift+o",
      disabled: input.project.empty(),
      onSelect: () => input.project.setOpen(true)
    }
  ])
}
