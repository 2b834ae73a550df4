import type { CommandOption } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/** The command that searches for a file. */
export function useFileSearchCommand(onSelect: () => void): () => CommandOption {
  const { t } = useLanguage()
  return () => ({
    id: "file.open",
    title: t("command.file.open"),
    description: t("palette.search.placeholder"),
    category: t("command.category.file"),
    keybind: "mod+p",
    slash: "open",
    onSelect
  })
}
