/*
 * Shows the updates section of the general settings: a switch for the release notes and a button
 * for the updater. The button's label, disabled state and click all come from `useUpdaterAction`,
 * and it is disabled while the current action has no `run` step. The component keeps no state and
 * just binds these and the stored setting to their rows.
 */
import { useUpdaterAction } from "#renderer/dialogs/settings/general/updates/action.ts"
import { Section, SwitchRow } from "#renderer/dialogs/settings/settings-page.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { SettingsRow } from "#renderer/kit/control/settings-form.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"

/** For a desktop that brings no about page. */
export function UpdatesSection() {
  const [{ general }, { action, run }, { t }] = [useSettings(), useUpdaterAction(), useLanguage()]
  return (
    <Section title={t("settings.general.section.updates")}>
      <SwitchRow
        title={t("settings.general.row.releaseNotes.title")}
        description={t("settings.general.row.releaseNotes.description")}
        checked={general.releaseNotes()}
        onChange={general.setReleaseNotes}
      />
      <SettingsRow
        label={t("settings.updates.row.check.title")}
        description={t("settings.updates.row.check.description")}
      >
        <Button size="small" disabled={!action().run} onClick={run}>
          {t(action().label)}
        </Button>
      </SettingsRow>
    </Section>
  )
}
