import { useParams } from "@solidjs/router"
import { Show } from "solid-js"
import { AppearanceSection } from "#renderer/dialogs/settings/general/appearance.tsx"
import { InterfaceSection } from "#renderer/dialogs/settings/general/design.tsx"
import { DisplaySection } from "#renderer/dialogs/settings/general/display.tsx"
import { LanguageSetting } from "#renderer/dialogs/settings/general/language.tsx"
import { PermissionScopeSetting } from "#renderer/dialogs/settings/general/permission.tsx"
import { ShellSetting } from "#renderer/dialogs/settings/general/shell/setting.tsx"
import { NotificationsSection, SoundsSection } from "#renderer/dialogs/settings/general/sound/sections.tsx"
import { type SettingsFeatures, Switches } from "#renderer/dialogs/settings/general/switches.tsx"
import { UpdatesSection } from "#renderer/dialogs/settings/general/updates/section.tsx"
import { Section, SettingsPage } from "#renderer/dialogs/settings/settings-page.tsx"
import { SettingsList } from "#renderer/kit/control/settings-form.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { decodeSegment } from "#renderer/state/route/address.ts"

const GENERAL = ["reasoningSummaries", "shellToolPartsExpanded", "editToolPartsExpanded"] as const
const ADVANCED = ["showFileTree", "showNavigation", "showSearch", "showStatus", "showCustomAgents"] as const

export function SettingsGeneral(props: { sessionID: string | undefined; features: SettingsFeatures }) {
  const [{ platform }, { t }, params] = [usePlatform(), useLanguage(), useParams<{ dir?: string }>()]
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
