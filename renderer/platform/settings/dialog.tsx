// Opens the settings dialog from anywhere. The dialog stands far above this folder, so it is handed in.

import { useParams } from "@solidjs/router"
import { type Component, onCleanup } from "solid-js"
import { createSimpleContext } from "#renderer/kit/context.tsx"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { useCommand } from "../command/command.ts"
import { useLanguage } from "../language/language.tsx"

export interface SettingsDialogProps {
  sessionID: string | undefined
  defaultTab: string | undefined
}

const Slot = createSimpleContext({
  name: "SettingsDialog",
  init: (props: { load: () => Promise<{ DialogSettings: Component<SettingsDialogProps> }> }) => props
})
export const SettingsDialogProvider = Slot.provider

/** The opener; nothing while no dialog has been handed in, so that no control is drawn for it. */
export function useSettingsDialog(defaultTab?: string) {
  const slot = Slot.useOptional()
  if (!slot) return undefined
  const [dialog, params] = [useDialog(), useParams()]
  let latest = 0
  onCleanup(() => latest++)

  return async () => {
    const [request, sessionID] = [++latest, params["id"]]
    try {
      const { DialogSettings } = await slot.load()
      if (request === latest) await dialog.show(() => <DialogSettings sessionID={sessionID} defaultTab={defaultTab} />)
    } catch (error) {
      console.error("Could not load the settings dialog", error)
    }
  }
}

export function useSettingsCommand() {
  const open = useSettingsDialog()
  if (!open) return undefined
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
