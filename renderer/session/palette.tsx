import { useLazyDialog } from "#renderer/dialogs/lazy.ts"
import { PALETTE_ID, useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSessionSlots } from "./slots.ts"

/** Registers the palette's command and answers its opener; nothing while no palette has been handed in. */
export function usePaletteCommand(openFile: (path: string) => void) {
  const [{ loadPalette }, show, { t }] = [useSessionSlots(), useLazyDialog(), useLanguage()]
  if (!loadPalette) return undefined
  const open = () => show(loadPalette(), (Palette) => <Palette onOpenFile={openFile} />)
  useCommand().register("palette", () => [
    { id: PALETTE_ID, title: t("command.palette"), hidden: true, onSelect: open }
  ])
  return open
}
