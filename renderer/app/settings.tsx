// The settings dialog, told which features this application has. Loaded when the settings are first opened.

import { DialogSettings as Dialog } from "#renderer/dialogs/settings/dialog.tsx"
import { createLatexEditorPreference } from "#renderer/latex/preference.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import type { SettingsDialogProps } from "#renderer/platform/settings/dialog.tsx"
import { useSessionSlots } from "#renderer/session/slots.ts"

export function DialogSettings(props: SettingsDialogProps) {
  const slots = useSessionSlots()
  const features = {
    terminal: Boolean(slots.terminal),
    fileTree: Boolean(slots.createSidePanel),
    search: Boolean(slots.loadPalette),
    status: Boolean(slots.loadStatusCards),
    latex: usePlatform().platform === "desktop" ? createLatexEditorPreference() : undefined
  }
  return <Dialog {...props} features={features} />
}
