import { useLazyDialog } from "#renderer/dialogs/lazy.ts"
import { PALETTE_ID, useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { useSessionSlots } from "#renderer/session/slots.ts"

/**
 * Registers the palette's command. Answers what opens it to choose a file, for which the classic design lists nothing
 * but files; nothing while no palette has been handed in.
 */
export function usePaletteCommand(openFile: (path: string) => void) {
  const [{ loadPalette }, show, { general }, { t }] = [useSessionSlots(), useLazyDialog(), useSettings(), useLanguage()]
  if (!loadPalette) return undefined
  const open = (mode?: "files") => show(loadPalette(), (Palette) => <Palette mode={mode} onOpenFile={openFile} />)
  useCommand().register("palette", () => [
    { id: PALETTE_ID, title: t("command.palette"), hidden: true, onSelect: () => open() }
  ])
  return () => open(general.newLayoutDesigns() ? undefined : "files")
}
