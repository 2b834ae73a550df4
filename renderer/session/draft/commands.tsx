/*
 * Registers the commands of a draft's page and, if a session slot supplies a loader, a hidden
 * palette command. The palette is loaded when its command runs, not with the page. The settings
 * command is registered separately.
 */
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { PALETTE_ID, useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSettingsCommand } from "#renderer/platform/settings/dialog.tsx"
import { focusInputCommand } from "../composer/focus-command.ts"
import { useSessionSlots } from "../slots.ts"
import type { PromptProjectController } from "./project/controller.ts"

export function useNewSessionCommands(input: { restoreFocus: () => void; project: PromptProjectController }) {
  const [dialog, { loadPalette }, { t }] = [useDialog(), useSessionSlots(), useLanguage()]
  useSettingsCommand()

  async function showPalette() {
    // Both the loader and its result may be missing; then no dialog is shown.
    const Palette = await loadPalette?.()
    if (Palette) await dialog.show(() => <Palette />)
  }

  // The spread adds no entry at all without a loader, so no dead palette command is left in the
  // list.
  useCommand().register("new-session", () => [
    ...(loadPalette ? [{ id: PALETTE_ID, title: t("command.palette"), hidden: true, onSelect: showPalette }] : []),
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
