import { Show } from "solid-js"
import { AppearanceSection } from "#renderer/dialogs/settings/general/appearance.tsx"
import { InterfaceSection } from "#renderer/dialogs/settings/general/design.tsx"
import { DisplaySection } from "#renderer/dialogs/settings/general/display.tsx"
import { LanguageSetting } from "#renderer/dialogs/settings/general/language.tsx"
import { PermissionScopeSetting } from "#renderer/dialogs/settings/general/permission.tsx"
import { ShellSetting } from "#renderer/dialogs/settings/general/shell.tsx"
import { NotificationsSection, SoundsSection } from "#renderer/dialogs/settings/general/sounds.tsx"
import { type LatexPreference, type SettingsFeatures, Switches } from "#renderer/dialogs/settings/general/switches.tsx"
import { UpdatesSection } from "#renderer/dialogs/settings/general/updates.tsx"
import { SettingsServerScope } from "#renderer/dialogs/settings/server/scope.tsx"
import { Section, SettingsPage, SwitchRow } from "#renderer/dialogs/settings/settings-page.tsx"
import { SettingsList } from "#renderer/kit/control/settings-form.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"

const GENERAL = ["showTerminal", "reasoningSummaries", "shellToolPartsExpanded", "editToolPartsExpanded"] as const
const ADVANCED = ["showFileTree", "showSearch", "showStatus", "showCustomAgents", "showGit"] as const

export function SettingsGeneral(props: { sessionID: string | undefined; features: SettingsFeatures }) {
  const platform = usePlatform()
  const { t } = useLanguage()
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
