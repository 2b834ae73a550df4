import { useParams } from "@solidjs/router"
import { Show } from "solid-js"
import { SettingsList } from "#renderer/kit/control/settings-form.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { decodeSegment } from "#renderer/state/route/address.ts"
import { AppearanceSection } from "../general/appearance.tsx"
import { InterfaceSection } from "../general/design.tsx"
import { DisplaySection } from "../general/display.tsx"
import { LanguageSetting } from "../general/language.tsx"
import { PermissionScopeSetting } from "../general/permission.tsx"
import { ShellSetting } from "../general/shell/setting.tsx"
import { NotificationsSection, SoundsSection } from "../general/sound/sections.tsx"
import { type SettingsFeatures, Switches } from "../general/switches.tsx"
import { UpdatesSection } from "../general/updates/section.tsx"
import { Section, SettingsPage } from "../page.tsx"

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
