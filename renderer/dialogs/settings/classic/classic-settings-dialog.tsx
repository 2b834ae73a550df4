// The settings of the classic design. They belong to the active server and have no choice of another.

import { SettingsGeneral } from "#renderer/dialogs/settings/classic/general.tsx"
import type { SettingsFeatures } from "#renderer/dialogs/settings/general/switches.tsx"
import { SettingsModels } from "#renderer/dialogs/settings/models.tsx"
import { SettingsServers } from "#renderer/dialogs/settings/server/server-settings.tsx"
import { SettingsFrame } from "#renderer/dialogs/settings/settings-frame.tsx"
import { SettingsKeybindsV2 } from "#renderer/dialogs/settings/shortcuts/shortcut-settings.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import type { SettingsDialogProps } from "#renderer/platform/settings/settings-dialog-context.tsx"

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
