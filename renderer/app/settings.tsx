// The settings dialog with the features of this application. Loaded when it is first opened.

import { lazy, Show } from "solid-js"
import { DialogSettings as Dialog } from "#renderer/dialogs/settings/settings-dialog.tsx"
import { createLatexEditorPreference } from "#renderer/latex/preference.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import type { SettingsDialogProps } from "#renderer/platform/settings/settings-dialog-context.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { useSessionSlots } from "#renderer/session/slots.ts"

/**
 * `lazy` expects a module with a default export, so the named export is wrapped. The classic
 * dialog is loaded only when it is first rendered.
 */
const ClassicDialog = lazy(async () => ({
  default: (await import("#renderer/dialogs/settings/classic-settings-dialog.tsx")).DialogSettings
}))

export function DialogSettings(props: SettingsDialogProps) {
  const slots = useSessionSlots()
  const { general } = useSettings()
  // Put together once for each opened dialog and shared by both layouts. The terminal counts as
  // available only if a slot provides it, and the LaTeX preference is created only on the desktop.
  const features = {
    terminal: Boolean(slots.terminal),
    fileTree: true,
    search: true,
    status: true,
    latex: usePlatform().platform === "desktop" ? createLatexEditorPreference() : undefined
  }
  // Follows the setting, so changing it swaps the layout while the dialog is open.
  return (
    <Show when={general.newLayoutDesigns()} fallback={<ClassicDialog {...props} features={features} />}>
      <Dialog {...props} features={features} />
    </Show>
  )
}
