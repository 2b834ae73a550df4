// Looks for a newer version, downloads it if this installation can update itself, and reports the progress.

import type { UpdaterState } from "#common/bridge/bridge.ts"
import { withoutAbsent } from "#common/json.ts"
import { compareDesktopVersions } from "#desktop/shell/update/version.ts"

export interface UpdateTarget {
  version: string
  notes: string
  /** Downloads and stages the update. Without this function, the version is only announced. */
  prepare?: () => Promise<unknown>
}

interface UpdatesInput {
  enabled: boolean
  /** Whether this installation can update itself. */
  automatic: boolean
  currentVersion: string
  probe: () => Promise<UpdateTarget | undefined>
  quit: () => void
  onError: (error: unknown) => void
}

export type DesktopUpdates = ReturnType<typeof createDesktopUpdates>
type Listener = (state: UpdaterState) => void

export function createDesktopUpdates(input: UpdatesInput) {
  const { automatic } = input
  const listeners = new Set<Listener>()
  let state: UpdaterState = { status: input.enabled ? "idle" : "disabled", automatic }
  let runningCheck: Promise<UpdaterState> | undefined

  function publish(next: Omit<UpdaterState, "automatic">) {
    state = { ...next, automatic }
    for (const listener of listeners) listener(state)
  }

  async function runCheck() {
    publish({ status: "checking", ...offerOf(state) })
    try {
      const target = await input.probe()
      if (!target || compareDesktopVersions(target.version, input.currentVersion) <= 0)
        publish({ status: "up-to-date" })
      else await prepareUpdate(target)
    } catch (error) {
      input.onError(error)
      const messageKey =
        state.status === "downloading"
          ? "desktop.updater.error.download-failed"
          : "desktop.updater.dialog.checkFailed.message"
      publish({ status: "error", ...offerOf(state), messageKey })
    }
    return state
  }

  async function prepareUpdate({ version, notes, prepare }: UpdateTarget) {
    if (!prepare) return publish({ status: "idle", available: version, notes })
    const offer = { version, available: version, notes }
    publish({ status: "downloading", ...offer })
    await prepare()
    publish({ status: "ready", ...offer })
  }

  return {
    getState: () => state,
    /** Concurrent callers share one check. It never throws, because a failure is reported as a state. */
    async check() {
      // A downloaded update stays ready until the app quits.
      if (state.status === "disabled" || state.status === "ready") return state
      return (runningCheck ??= runCheck().finally(() => (runningCheck = undefined)))
    },
    /** Quits the app, which applies the update. */
    async install() {
      if (state.status !== "ready") throw new Error("Update is not ready")
      input.quit()
    },
    setProgress(percent: number) {
      if (state.status !== "downloading" || !Number.isFinite(percent)) return
      publish({ ...state, percent: Math.min(100, Math.max(0, percent)) })
    },
    /** Calls the listener immediately with the current state, and then for every change. */
    subscribe(listener: Listener) {
      listeners.add(listener)
      listener(state)
      return () => void listeners.delete(listener)
    }
  }
}

const offerOf = ({ available, notes }: UpdaterState) => withoutAbsent({ available, notes })
