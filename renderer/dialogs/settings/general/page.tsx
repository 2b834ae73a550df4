/*
 * Lays out the general settings page: a list of common rows, then appearance, notification and
 * sound sections, and an advanced section at the end. It stores nothing itself but hands the
 * session and the features down. Those features decide which switches and optional sections
 * appear, while the updates and display sections depend on the platform.
 */
import { Show } from "solid-js"
import { SettingsList } from "#renderer/kit/control/settings-form.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { Section, SettingsPage, SwitchRow } from "../page.tsx"
import { SettingsServerScope } from "../server/scope.tsx"
import { AppearanceSection } from "./appearance.tsx"
import { InterfaceSection } from "./design.tsx"
import { DisplaySection } from "./display.tsx"
import { LanguageSetting } from "./language.tsx"
import { PermissionScopeSetting } from "./permission.tsx"
import { ShellSetting } from "./shell/setting.tsx"
import { NotificationsSection, SoundsSection } from "./sound/sections.tsx"
import { type LatexPreference, type SettingsFeatures, Switches } from "./switches.tsx"
import { UpdatesSection } from "./updates/section.tsx"

/**
 * The names have to be keys of SWITCHES, which `as const` lets the compiler check, and their order
 * here is the order on screen.
 */
const GENERAL = ["showTerminal", "reasoningSummaries", "shellToolPartsExpanded", "editToolPartsExpanded"] as const
const ADVANCED = ["showFileTree", "showSearch", "showStatus", "showCustomAgents", "showGit"] as const

/**
 * The shell row alone is wrapped in SettingsServerScope, so its server hooks resolve inside that
 * scope while the permission row's resolve outside it. A desktop with aboutSettings loses the
 * updates section but keeps the display one.
 */
export function SettingsGeneralV2(props: { sessionID: string | undefined; features: SettingsFeatures }) {
  const [platform, { t }] = [usePlatform(), useLanguage()]
  return (
    <SettingsPage title={t("settings.tab.general")}>
      <InterfaceSection />
      <SettingsList>
        <LanguageSetting />
        <PermissionScopeSetting sessionID={props.sessionID} />
        <SettingsServerScope>
          <ShellSetting />
        </SettingsServerScope>
        <Switches rows={GENERAL} features={props.features} />
      </SettingsList>
      <AppearanceSection terminal={props.features.terminal === true} />
      <NotificationsSection />
      <SoundsSection />
      <Show when={props.features.latex} keyed>
        {(preference) => <LatexSettings preference={preference} />}
      </Show>
      <Show when={platform.platform === "desktop"}>
        <Show when={!platform.aboutSettings}>
          <UpdatesSection />
        </Show>
        <DisplaySection />
      </Show>
      <Section title={t("settings.general.section.advanced")}>
        <Switches rows={ADVANCED} features={props.features} />
      </Section>
    </SettingsPage>
  )
}

/**
 * Takes the preference object itself, as the keyed Show passes the value rather than an accessor;
 * a new object therefore rebuilds this section.
 */
function LatexSettings(props: { preference: LatexPreference }) {
  const { t } = useLanguage()
  return (
    <Section title={t("quorvel.latex.settings")}>
      <SwitchRow
        title={t("quorvel.latex.wordWrap")}
        description={t("quorvel.latex.wordWrapDescription")}
        checked={props.preference.wordWrap()}
        onChange={props.preference.setWordWrap}
      />
    </Section>
  )
}
