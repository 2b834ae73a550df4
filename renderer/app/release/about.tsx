// The version, updates and licences in the settings of the desktop application.

import { createResource, createSignal, For, onCleanup, Show, untrack } from "solid-js"
import type { DesktopApi, UpdaterState } from "#common/bridge/bridge.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { SettingsList, SettingsRow } from "#renderer/kit/control/settings-form.tsx"
import { Switch } from "#renderer/kit/control/switch.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import "./about.css"

/**
 * `satisfies` makes a new status a type error until it has an entry here. "idle" has no text, so
 * the row stays empty unless a new version is known.
 */
const STATUS_TEXTS = {
  idle: undefined,
  disabled: "quorvel.update.disabled",
  checking: "quorvel.update.checking",
  "up-to-date": "quorvel.update.upToDate",
  downloading: "quorvel.update.downloading",
  ready: "quorvel.update.ready",
  error: "desktop.updater.dialog.checkFailed.message"
} as const satisfies Record<UpdaterState["status"], string | undefined>

const INSTALL_FAILED = "desktop.updater.error.install-failed"
/**
 * Only these message keys replace the text of the status. With any other key, the text comes from
 * `STATUS_TEXTS`.
 */
const FAILURE_TEXTS = ["desktop.updater.error.download-failed", INSTALL_FAILED] as const

export default function QuorvelAboutSettings(props: { updates: UpdateSource }) {
  const { version } = usePlatform()
  const { general } = useSettings()
  const { t } = useLanguage()
  // The subscription belongs to the source given at creation and doesn't follow a later change of
  // the prop.
  const { state, retry } = observeUpdates(untrack(() => props.updates))
  // Set by the rejected promise of `install`, apart from the state that the updater reports. It
  // wins over that state until the next check or installation.
  const [installFailed, setInstallFailed] = createSignal(false)

  const hasStatus = (...statuses: UpdaterState["status"][]) => statuses.includes(state().status)
  // For example, "## Fixes", "- One", an empty line and "2. Two" become "Fixes", "One" and "Two".
  const notes = () => (general.releaseNotes() ? releaseNoteLines(state().notes) : [])
  // Without a finite number the attribute is left out, which makes the progress bar indeterminate.
  const percent = () => (Number.isFinite(state().percent) ? state().percent : undefined)

  // A failure comes first, then a version that is only available, then the status. So { status:
  // "idle", available: "9.0.0" } gives "Quorvel 9.0.0 is available", and "idle" alone gives
  // nothing.
  function status() {
    const failure = installFailed() ? INSTALL_FAILED : FAILURE_TEXTS.find((key) => key === state().messageKey)
    const { status, available } = state()
    // This installation can't update itself, so it only mentions the new version.
    if (!failure && status === "idle" && available) return t("quorvel.update.available", { version: available })
    const key = failure ?? STATUS_TEXTS[status]
    return key && t(key)
  }

  // An old failure would hide the text of the new check, so it is cleared first.
  function check() {
    setInstallFailed(false)
    retry()
  }

  // After a failure the status may still be "ready". The button then stays, and the installation
  // can be tried again.
  function install() {
    setInstallFailed(false)
    props.updates.install().catch((error: unknown) => {
      console.error("Could not install the update", error)
      setInstallFailed(true)
    })
  }

  // After an error the check button is enabled, so that the user can retry. It is replaced by the
  // install button only when an update is ready.
  return (
    <SettingsList>
      <SettingsRow
        label={t("quorvel.update.version", { version })}
        description={<span role={installFailed() || hasStatus("error") ? "alert" : "status"}>{status()}</span>}
      >
        <Show
          when={hasStatus("ready")}
          fallback={
            <Button
              variant="outline"
              size="small"
              disabled={hasStatus("checking", "downloading", "disabled")}
              onClick={check}
            >
              {t("quorvel.update.check")}
            </Button>
          }
        >
          <Button variant="contrast" size="small" onClick={install}>
            {t("quorvel.update.install")}
          </Button>
        </Show>
      </SettingsRow>
      <Show when={hasStatus("downloading")}>
        <div
          data-slot="update-progress"
          role="progressbar"
          aria-label={t("quorvel.update.downloading")}
          aria-valuenow={percent()}
          style={{ "--percent": percent() }}
        />
      </Show>
      <Show when={notes().length > 0}>
        <ul data-slot="update-notes" aria-label={t("quorvel.update.notes")}>
          <For each={notes()}>{(note) => <li>{note}</li>}</For>
        </ul>
      </Show>
      <SettingsRow
        label={t("settings.general.row.releaseNotes.title")}
        description={t("settings.general.row.releaseNotes.description")}
      >
        <Switch hideLabel checked={general.releaseNotes()} onChange={general.setReleaseNotes}>
          {t("settings.general.row.releaseNotes.title")}
        </Switch>
      </SettingsRow>
      <Licences />
    </SettingsList>
  )
}

/** Shows a file that the build creates from the licences of all included packages. */
function Licences() {
  const { t } = useLanguage()
  const [isOpen, setOpen] = createSignal(false)
  // Nothing is fetched while `isOpen` is false. Each opening fetches the file again, so closing
  // and opening repeats a failed attempt. The text is cut at lines of exactly 80 hyphens, which
  // are not part of the result.
  const [text] = createResource(isOpen, async () => {
    const response = await fetch("/licenses.txt")
    // `fetch` doesn't reject for a status such as 404, so without this the body of the error would
    // appear as licences.
    if (!response.ok) throw new Error(`The licences can't be read: ${response.status}`)
    // Split, because the layout of the whole text would take a second.
    return (await response.text()).split(/^-{80}$/m)
  })
  // `text.error` is tested before `text()` is read, because reading a failed resource throws and
  // would replace the whole workbench by the error page. While loading, `text()` is undefined and
  // the list is empty.
  return (
    <>
      <SettingsRow label={t("quorvel.licences.title")} description={t("quorvel.licences.description")}>
        <Button variant="outline" size="small" aria-expanded={isOpen()} onClick={() => setOpen((open) => !open)}>
          {t(isOpen() ? "quorvel.licences.hide" : "quorvel.licences.show")}
        </Button>
      </SettingsRow>
      <Show when={isOpen()}>
        <Show when={!text.error} fallback={<p role="alert">{t("quorvel.licences.failed")}</p>}>
          <div data-slot="licences" role="region" tabIndex={0} aria-label={t("quorvel.licences.title")}>
            <For each={text()}>{(part) => <p>{part.trim()}</p>}</For>
          </div>
        </Show>
      </Show>
    </>
  )
}

type UpdateSource = DesktopApi["updater"]

/**
 * Has the shape of a reported state, so a failed call looks like an error of the updater. Its key
 * isn't in `FAILURE_TEXTS`, but `STATUS_TEXTS` has the same one for "error".
 */
const CHECK_FAILED: UpdaterState = {
  status: "error",
  automatic: false,
  messageKey: "desktop.updater.dialog.checkFailed.message"
}

/** Returns the state of the updater, until the reactive owner is disposed. */
function observeUpdates(source: UpdateSource) {
  const [state, setState] = createSignal<UpdaterState>({ status: "idle", automatic: false })

  function fail(error: unknown) {
    console.warn("Could not ask for updates", error)
    setState(CHECK_FAILED)
  }

  // After a failure this resolves to undefined, so it never rejects and the cleanup needs no
  // handler.
  const subscription = source.subscribe(setState).catch(fail)
  // Waits for the promise, so a subscription that is only confirmed after the disposal is ended
  // too.
  onCleanup(() => void subscription.then((stop) => stop?.()))

  // The result of the check isn't read here, because new states arrive through the subscription.
  return { state, retry: () => void source.check().catch(fail) }
}

/** Returns the lines without the Markdown syntax of lists and headings. */
const releaseNoteLines = (notes = "") =>
  notes
    .split("\n")
    .map((line) => line.replace(/^\s*(?:[-*•]|#+|\d+\.)\s+/, "").trim())
    .filter(Boolean)
