/*
 * Registers the keyboard commands of a draft's page: one focuses the editor, the other opens the
 * project menu. The list is a function, so each evaluation reads the current language and project
 * state.
 */
import { useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { createFocusInputCommand } from "#renderer/session/composer/focus-command.ts"
import type { PromptProjectController } from "#renderer/session/draft/project/draft-project-controller.ts"

export function useNewSessionCommands(input: { restoreFocus: () => void; project: PromptProjectController }) {
  const [focusInput, { t }] = [createFocusInputCommand(input.restoreFocus), useLanguage()]
  useCommand().register("new-session", () => [
    focusInput(),
    {
      id: "project.select",
      title: t("session.new.project.search"),
      category: t("command.category.project"),
      keybind: "mod+shift+o",
      disabled: input.project.empty(),
      // `openFromText` marks the menu as opened while writing, which changes where dismissing it
      // puts the focus.
      onSelect: () => input.project.openFromText()
    }
  ])
}
