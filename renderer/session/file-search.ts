import type { CommandOption } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/** The search for a file, as a command. */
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
