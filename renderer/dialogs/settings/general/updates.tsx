/*
 * Shows the release notes switch and one button that takes the updater through its steps. The pure
 * `updaterAction` turns the updater's status into a label and a next step, and `useUpdaterAction`
 * runs that step and reports failures and an up-to-date result in toasts. The button derives from
 * the updater's state, so nothing here records the progress.
 */
import type { UpdaterState } from "#common/bridge/bridge.ts"
import { Section, SwitchRow } from "#renderer/dialogs/settings/settings-page.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { SettingsRow } from "#renderer/kit/control/settings-form.tsx"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"

/** Shown on a desktop without an about page. */
export function UpdatesSection() {
  const { general } = useSettings()
  const { action, run } = useUpdaterAction()
  const { t } = useLanguage()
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

/**
 * Message keys that are shown with their own text; `check` replaces any other with the general
 * message.
 */
const FAILURES = ["desktop.updater.error.download-failed", "desktop.updater.error.install-failed"] as const

/** Returns the label and the action of the update button. Without `run`, the button is disabled. */
export function updaterAction(state: Pick<UpdaterState, "status"> | undefined, installOnQuit: boolean) {
  switch (state?.status) {
    // A platform without an updater and a state that isn't known yet end up here too, with a
    // button that is labelled but disabled.
    case undefined:
    case "disabled":
      return { label: "settings.updates.action.checkNow", run: undefined } as const
    case "checking":
    case "downloading":
      return { label: `settings.updates.action.${state.status}`, run: undefined } as const
    case "ready":
      return {
        label: `settings.updates.action.${installOnQuit ? "update" : "installRestart"}`,
        run: "install"
      } as const
    // Includes "up-to-date" and "error", so a check can be repeated after either.
    default:
      return { label: "settings.updates.action.checkNow", run: "check" } as const
  }
}

function useUpdaterAction() {
  const { updater, version } = usePlatform()
  const { t } = useLanguage()
  const action = () => updaterAction(updater?.state(), updater?.installOnQuit ?? false)
  const showFailure = (description: string) =>
    showToast({ variant: "error", title: t("common.requestFailed"), description })

  async function check() {
    // `state` is undefined without an updater, which counts as a failed check below.
    const state = await updater?.check().catch(logFailure("check for updates"))
    const reason = FAILURES.find((key) => key === state?.messageKey) ?? "desktop.updater.dialog.checkFailed.message"
    if (!state || state.status === "error") showFailure(t(reason))
    // Other statuses, such as "ready", get no success toast; the button's label follows the
    // updater's state instead.
    if (state?.status !== "up-to-date") return
    showToast({
      variant: "success",
      icon: "circle-check",
      title: t("settings.updates.toast.latest.title"),
      description: t("settings.updates.toast.latest.description", { version })
    })
  }

  async function install() {
    // Handled here, so that a failed installation doesn't reject `run`, which serves directly as
    // the click handler.
    await updater?.install().catch((error: unknown) => {
      console.error("Could not install the update", error)
      showFailure(t("desktop.updater.error.install-failed"))
    })
  }

  async function run() {
    // Decided at the click from the current state: "ready" leads to install, while "checking"
    // leads to nothing.
    const step = action().run
    if (step) await { check, install }[step]()
  }

  return { action, run }
}
