import { useLazyDialog } from "#renderer/dialogs/lazy.ts"
import { PALETTE_ID, useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"

const loadPalette = async () => (await import("#renderer/dialogs/palette/palette-dialog.tsx")).DialogSelectFile

/** Registers the command palette. Returns a function that opens it to choose a file. */
export function usePaletteCommand(openFile: (path: string) => void) {
  const show = useLazyDialog()
  const { general } = useSettings()
  const { t } = useLanguage()
  const open = (mode?: "files") => show(loadPalette(), (Palette) => <Palette mode={mode} onOpenFile={openFile} />)
  useCommand().register("palette", () => [
    { id: PALETTE_ID, title: t("command.palette"), hidden: true, onSelect: () => open() }
  ])
  // The classic palette then lists only files.
  return () => open(general.newLayoutDesigns() ? undefined : "files")
}
