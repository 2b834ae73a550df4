import type { Translator } from "#renderer/kit/language/texts.ts"
import type { CommandOption } from "#renderer/platform/command/command.ts"

/** The way back to the editor from anywhere on a draft's or a session's page. */
export const focusInputCommand = (t: Translator["t"], onSelect: () => void): CommandOption => ({
  id: "input.focus",
  title: t("command.input.focus"),
  category: t("command.category.view"),
  keybind: "ctrl+l",
  onSelect
})
