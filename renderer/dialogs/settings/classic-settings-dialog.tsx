// The settings of the classic design. They apply to the active server, without a choice of another.

import { useParams } from "@solidjs/router"
import { Show } from "solid-js"
import { AppearanceSection } from "#renderer/dialogs/settings/general/appearance.tsx"
import { InterfaceSection } from "#renderer/dialogs/settings/general/design.tsx"
import { DisplaySection } from "#renderer/dialogs/settings/general/display.tsx"
import { LanguageSetting } from "#renderer/dialogs/settings/general/language.tsx"
import { PermissionScopeSetting } from "#renderer/dialogs/settings/general/permission.tsx"
import { ShellSetting } from "#renderer/dialogs/settings/general/shell.tsx"
import { NotificationsSection, SoundsSection } from "#renderer/dialogs/settings/general/sounds.tsx"
import { type SettingsFeatures, Switches } from "#renderer/dialogs/settings/general/switches.tsx"
import { UpdatesSection } from "#renderer/dialogs/settings/general/updates.tsx"
import { SettingsModels } from "#renderer/dialogs/settings/models.tsx"
import { SettingsServers } from "#renderer/dialogs/settings/server/server-settings.tsx"
import { SettingsFrame } from "#renderer/dialogs/settings/settings-frame.tsx"
import { Section, SettingsPage } from "#renderer/dialogs/settings/settings-page.tsx"
import { SettingsKeybinds } from "#renderer/dialogs/settings/shortcuts/shortcut-settings.tsx"
import { SettingsList } from "#renderer/kit/control/settings-form.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import type { SettingsDialogProps } from "#renderer/platform/settings/settings-dialog-context.tsx"
import { decodeSegment } from "#renderer/state/route/address.ts"

export function DialogSettings(props: SettingsDialogProps & { features: SettingsFeatures }) {
  const { managedSettings } = usePlatform()
  const General = () => <SettingsGeneral sessionID={props.sessionID} features={props.features} />
  return (
    <SettingsFrame
      defaultTab={props.defaultTab}
      pages={[
        { tab: "general", section: "desktop", icon: "sliders", View: General },
        { tab: "shortcuts", section: "desktop", icon: "keyboard", View: SettingsKeybinds },
        { tab: "servers", section: "desktop", icon: "server", View: managedSettings ? undefined : SettingsServers },
        { tab: "models", section: "server", icon: "models", View: SettingsModels }
      ]}
    />
  )
}

const GENERAL = ["reasoningSummaries", "shellToolPartsExpanded", "editToolPartsExpanded"] as const
const ADVANCED = ["showFileTree", "showNavigation", "showSearch", "showStatus", "showCustomAgents"] as const

function SettingsGeneral(props: { sessionID: string | undefined; features: SettingsFeatures }) {
  const { platform } = usePlatform()
  const { t } = useLanguage()
  const params = useParams<{ dir?: string }>()
  return (
    <SettingsPage title={t("settings.tab.general")}>
      <InterfaceSection />
      <SettingsList>
        <LanguageSetting />
        <PermissionScopeSetting sessionID={props.sessionID} directory={decodeSegment(params.dir)} />
        <ShellSetting />
        <Switches rows={GENERAL} features={props.features} />
      </SettingsList>
      <AppearanceSection terminal={props.features.terminal === true} />
      <NotificationsSection />
      <SoundsSection />
      <UpdatesSection />
      <Show when={platform === "desktop"}>
        <DisplaySection />
        <Section title={t("settings.general.section.advanced")}>
          <Switches rows={ADVANCED} features={props.features} />
        </Section>
      </Show>
    </SettingsPage>
  )
}
