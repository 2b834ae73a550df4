// The settings of the classic design. They belong to the active server and have no choice of another.

import { usePlatform } from "#renderer/platform/platform.ts"
import type { SettingsDialogProps } from "#renderer/platform/settings/dialog.tsx"
import { SettingsFrame } from "../frame.tsx"
import type { SettingsFeatures } from "../general/switches.tsx"
import { SettingsModels } from "../models.tsx"
import { SettingsServers } from "../server/page.tsx"
import { SettingsKeybindsV2 } from "../shortcuts/page.tsx"
import { SettingsGeneral } from "./general.tsx"

export function DialogSettings(props: SettingsDialogProps & { features: SettingsFeatures }) {
  const { managedSettings } = usePlatform()
  const General = () => <SettingsGeneral sessionID={props.sessionID} features={props.features} />
  return (
    <SettingsFrame
      defaultTab={props.defaultTab}
      pages={[
        { tab: "general", section: "desktop", icon: "sliders", View: General },
        { tab: "shortcuts", section: "desktop", icon: "keyboard", View: SettingsKeybindsV2 },
        { tab: "servers", section: "desktop", icon: "server", View: managedSettings ? undefined : SettingsServers },
        { tab: "models", section: "server", icon: "models", View: SettingsModels }
      ]}
    />
  )
}
