// Opens the settings dialog from anywhere. The dialog belongs to a higher layer, so the application provides it.

import { useParams } from "@solidjs/router"
import { type Component, onMount } from "solid-js"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"

export type SettingsTab = "general" | "shortcuts" | "about" | "providers" | "models" | "servers"

export interface SettingsDialogProps {
  sessionID: string | undefined
  defaultTab: SettingsTab | undefined
}

const Slot = createSimpleContext({
  name: "SettingsDialog",
  init: (props: { load: () => Promise<{ DialogSettings: Component<SettingsDialogProps> }> }) => ({
    load: () => props.load(),
    /** Set when the user has switched the design. The next layout then opens the dialog again. */
    reopens: false
  })
})
export const SettingsDialogProvider = Slot.provider

/** Returns a function that opens the dialog, or undefined if the application provides none. */
export function useSettingsDialog(defaultTab?: SettingsTab) {
  const slot = Slot.useOptional()
  if (!slot) return undefined
  const dialog = useDialog()
  const params = useParams()
  const { t } = useLanguage()
  const requests = createFreshness()

  return async () => {
    const isWanted = requests.supersede()
    const sessionID = params["id"]
    try {
      await dialog.load(
        slot.load(),
        ({ DialogSettings }) => <DialogSettings sessionID={sessionID} defaultTab={defaultTab} />,
        { isWanted }
      )
    } catch (error) {
      console.error("Could not load the settings dialog", error)
      showToast({ variant: "error", title: t("common.requestFailed") })
    }
  }
}

export function useSettingsCommand() {
  const slot = Slot.useOptional()
  const open = useSettingsDialog()
  if (!slot || !open) return undefined
  onMount(() => {
    if (!slot.reopens) return
    slot.reopens = false
    void open()
  })
  const { t } = useLanguage()
  useCommand().register("settings", () => [
    {
      id: "settings.open",
      title: t("command.settings.open"),
      category: t("command.category.settings"),
      keybind: "mod+comma",
      onSelect: open
    }
  ])
  return open
}

/** Switches the design and closes all dialogs. A dialog that stayed open would use the contexts of the old pages. */
export function useDesignSwitch() {
  const slot = Slot.useOptional()
  const dialog = useDialog()
  const { general } = useSettings()
  return (newLayoutDesigns: boolean) => {
    if (slot) slot.reopens = true
    general.setNewLayoutDesigns(newLayoutDesigns)
    dialog.clear()
  }
}
