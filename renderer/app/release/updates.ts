import { createSignal, onCleanup } from "solid-js"
import type { DesktopApi, UpdaterState } from "#common/bridge.ts"

export type UpdateSource = DesktopApi["updater"]

const CHECK_FAILED: UpdaterState = {
  status: "error",
  automatic: false,
  messageKey: "desktop.updater.dialog.checkFailed.message"
}

/** Returns the state of the updater, until the reactive owner is disposed. */
export function observeUpdates(source: UpdateSource) {
  const [state, setState] = createSignal<UpdaterState>({ status: "idle", automatic: false })

  function fail(error: unknown) {
    console.warn("Could not ask for updates", error)
    setState(CHECK_FAILED)
  }

  const subscription = source.subscribe(setState).catch(fail)
  onCleanup(() => void subscription.then((stop) => stop?.()))

  return { state, retry: () => void source.check().catch(fail) }
}

/** Returns the lines without the Markdown syntax of lists and headings. */
export const releaseNoteLines = (notes = "") =>
  notes
    .split("\n")
    .map((line) => line.replace(/^\s*(?:[-*•]|#+|\d+\.)\s+/, "").trim())
    .filter(Boolean)
