import { useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { focusInputCommand } from "../composer/focus-command.ts"
import type { PromptProjectController } from "./project/controller.ts"

export function useNewSessionCommands(input: { restoreFocus: () => void; project: PromptProjectController }) {
  const { t } = useLanguage()
  useCommand().register("new-session", () => [
    focusInputCommand(t, input.restoreFocus),
    {
      id: "project.select",
      title: t("session.new.project.search"),
      category: t("command.category.project"),
      keybind: "mod+shift+o",
      disabled: input.project.empty(),
      onSelect: () => input.project.openFromText()
    }
  ])
}
