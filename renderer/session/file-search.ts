import type { CommandOption } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"

/** The command that searches for a file. */
export function useFileSearchCommand(onSelect: () => void): () => CommandOption {
  const { t } = useLanguage()
  const { general } = useSettings()
  // The palette of the classic design then lists only files.
  const description = () => t(general.newLayoutDesigns() ? "palette.search.placeholder" : "session.header.searchFiles")
  return () => ({
    id: "file.open",
    title: t("command.file.open"),
    description: description(),
    category: t("command.category.file"),
    keybind: "mod+p",
    slash: "open",
    onSelect
  })
}
