import { type Accessor, For, Show } from "solid-js"
import { SettingsList } from "#renderer/kit/control/settings-form.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { Section, SelectRow, SettingsPage, SwitchRow } from "../page.tsx"
import { SettingsServerScope } from "../server/scope.tsx"
import { AppearanceSection } from "./appearance.tsx"
import { InterfaceSection } from "./design.tsx"
import { DisplaySection } from "./display.tsx"
import { PermissionScopeSetting } from "./permission.tsx"
import { ShellSetting } from "./shell/setting.tsx"
import { NotificationsSection, SoundsSection } from "./sound/sections.tsx"
import { UpdatesSection } from "./updates/section.tsx"

/** What the application around the dialog has. The row of a feature that is absent does not show. */
export interface SettingsFeatures {
  terminal?: boolean
  fileTree?: boolean
  search?: boolean
  status?: boolean
  latex?: LatexPreference | undefined
}

interface LatexPreference {
  wordWrap: Accessor<boolean>
  setWordWrap: (on: boolean) => void
}

/** The switches that only store a setting: the row's name in the texts, the setting, and the feature that it needs. */
const SWITCHES = {
  general: [
    { row: "showTerminal", get: "showTerminal", set: "setShowTerminal", needs: "terminal" },
    { row: "reasoningSummaries", get: "showReasoningSummaries", set: "setShowReasoningSummaries" },
    { row: "shellToolPartsExpanded", get: "shellToolPartsExpanded", set: "setShellToolPartsExpanded" },
    { row: "editToolPartsExpanded", get: "editToolPartsExpanded", set: "setEditToolPartsExpanded" }
  ],
  advanced: [
    { row: "showFileTree", get: "showFileTree", set: "setShowFileTree", needs: "fileTree" },
    { row: "showSearch", get: "showSearch", set: "setShowSearch", needs: "search" },
    { row: "showStatus", get: "showStatus", set: "setShowStatus", needs: "status" },
    { row: "showCustomAgents", get: "showCustomAgents", set: "setShowCustomAgents" },
    { row: "showGit", get: "showGit", set: "setShowGit" }
  ]
} as const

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
        <Switches group="general" features={props.features} />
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
        <Switches group="advanced" features={props.features} />
      </Section>
    </SettingsPage>
  )
}

function LanguageSetting() {
  const { t, locales, locale, label, setLocale } = useLanguage()
  return (
    <SelectRow
      title={t("settings.general.row.language.title")}
      description={t("settings.general.row.language.description")}
      options={locales}
      current={locale()}
      label={label}
      onSelect={setLocale}
    />
  )
}

function Switches(props: { group: keyof typeof SWITCHES; features: SettingsFeatures }) {
  const [{ general }, { t }] = [useSettings(), useLanguage()]
  const offered = () => [...SWITCHES[props.group]].filter((row) => !("needs" in row) || props.features[row.needs])
  return (
    <For each={offered()}>
      {({ row, get, set }) => (
        <SwitchRow
          title={t(`settings.general.row.${row}.title`)}
          description={t(`settings.general.row.${row}.description`)}
          checked={general[get]()}
          onChange={general[set]}
        />
      )}
    </For>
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
