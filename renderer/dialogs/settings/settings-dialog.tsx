// The settings dialog. Changes are stored at once.

import type { Component } from "solid-js"
import { SettingsGeneral } from "#renderer/dialogs/settings/general/general-settings.tsx"
import type { SettingsFeatures } from "#renderer/dialogs/settings/general/switches.tsx"
import { SettingsModels } from "#renderer/dialogs/settings/models.tsx"
import { SettingsProviders } from "#renderer/dialogs/settings/providers/provider-settings.tsx"
import { SettingsServerScope } from "#renderer/dialogs/settings/server/scope.tsx"
import { SettingsServers } from "#renderer/dialogs/settings/server/server-settings.tsx"
import { SettingsFrame } from "#renderer/dialogs/settings/settings-frame.tsx"
import { SettingsPage } from "#renderer/dialogs/settings/settings-page.tsx"
import { SettingsKeybinds } from "#renderer/dialogs/settings/shortcuts/shortcut-settings.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import type { SettingsDialogProps } from "#renderer/platform/settings/settings-dialog-context.tsx"

export function DialogSettings(props: SettingsDialogProps & { features: SettingsFeatures }) {
  const { aboutSettings: About, managedSettings } = usePlatform()
  const General = () => <SettingsGeneral sessionID={props.sessionID} features={props.features} />
  return (
    <SettingsFrame
      defaultTab={props.defaultTab}
      pages={[
        { tab: "general", section: "desktop", icon: "sliders", View: General },
        { tab: "shortcuts", section: "desktop", icon: "keyboard", View: SettingsKeybinds },
        { tab: "about", section: "desktop", icon: "info", View: About && aboutPage(About) },
        { tab: "providers", section: "server", icon: "cloud", View: withServerScope(SettingsProviders) },
        { tab: "models", section: "server", icon: "models", View: withServerScope(SettingsModels) },
        { tab: "servers", section: "server", icon: "server", View: managedSettings ? undefined : SettingsServers }
      ]}
    />
  )
}

const withServerScope = (View: Component) => () => (
  <SettingsServerScope>
    <View />
  </SettingsServerScope>
)

const aboutPage = (About: Component) => () => {
  const { t } = useLanguage()
  return (
    <SettingsPage title={t("settings.tab.about")}>
      <About />
    </SettingsPage>
  )
}
