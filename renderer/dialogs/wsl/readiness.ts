// Tells whether a distribution can run the agent server, and what is missing.

import type { DistroProbe, InstalledDistro, KestruneCheck, WslServersState } from "#common/bridge/wsl.ts"
import { isUnsupported } from "#renderer/dialogs/wsl/distros.ts"

export interface DistroStatus {
  label: StatusLabel
  tone: "muted" | "warning" | "success"
}

/**
 * Only the first variant has `params`, so the compiler demands the distribution's name exactly
 * where the text needs it.
 */
type StatusLabel =
  | { key: "wsl.onboarding.openDistroOnce"; params: { distro: string } }
  | {
      key:
        | "wsl.onboarding.updateKestrune"
        | "wsl.onboarding.installKestrune"
        | `wsl.onboarding.distroStatus.${"unsupported" | "missingTools" | "kestruneMissing" | "ready" | "checking"}`
    }

/**
 * An unprobed distribution counts as not ready. Callers that must tell "unknown" from "unusable"
 * look at the probe itself.
 */
export const wslDistroReady = (probe: DistroProbe | undefined) =>
  probe !== undefined && probe.canExecute && probe.hasBash && probe.hasCurl

/**
 * Only an explicit false in `matchesDesktop` rejects the program; null passes if there is a path
 * and no error.
 */
export const addServerKestruneReady = (check: KestruneCheck | undefined) =>
  check !== undefined && check.resolvedPath !== null && check.error === null && check.matchesDesktop !== false

/**
 * Looks at the main process's job, whereas `probing` elsewhere is the dialog's own flag. Callers
 * consider both.
 */
export const isBeingProbed = ({ job }: WslServersState, distro: string) =>
  job?.kind === "probe-addable" && job.distros.includes(distro)

/** Returns undefined if there is nothing to report. `probing` tells whether the dialog's own check is running. */
export function addServerDistroStatus(
  state: WslServersState,
  distro: InstalledDistro,
  probing: boolean
): DistroStatus | undefined {
  const { name } = distro
  const [probe, check] = [state.distroProbes[name], state.kestruneChecks[name]]
  const makeStatus = (key: Exclude<StatusLabel, { params: object }>["key"], tone: DistroStatus["tone"]) => ({
    label: { key },
    tone
  })
  const isChecking = probing || isBeingProbed(state, name)
  // Used only where a result is still absent, so results already known stay visible during a new
  // check.
  const checkingStatus = isChecking ? makeStatus("wsl.onboarding.distroStatus.checking", "muted") : undefined

  // Comes first because no probe result makes a version 1 distribution usable. The later steps go
  // from the distribution itself to the program in it, and the first problem found is the one
  // reported.
  if (isUnsupported(distro)) return makeStatus("wsl.onboarding.distroStatus.unsupported", "muted")
  if (!probe) return checkingStatus
  if (!probe.canExecute)
    return { label: { key: "wsl.onboarding.openDistroOnce", params: { distro: name } }, tone: "warning" }
  if (!wslDistroReady(probe)) return makeStatus("wsl.onboarding.distroStatus.missingTools", "warning")
  if (!check) return checkingStatus
  if (check.matchesDesktop === false) return makeStatus("wsl.onboarding.updateKestrune", "warning")
  if (check.resolvedPath === null) return makeStatus("wsl.onboarding.distroStatus.kestruneMissing", "warning")
  // Reached by a program that was found but has an error, for example "no version" with
  // `matchesDesktop` null.
  if (check.error !== null) return makeStatus("wsl.onboarding.installKestrune", "warning")
  return makeStatus("wsl.onboarding.distroStatus.ready", "success")
}

/** Whether another check of the selected distribution would give no new information. */
export function addServerSelectedDistroSettled(state: WslServersState, selected: string | null) {
  if (selected === null || !state.distroProbes[selected]) return false
  if (state.installed.some((distro) => distro.name === selected && isUnsupported(distro))) return false
  // A probed distribution that isn't ready is settled without a Kestrune check, since the probe
  // plan requests none for it. A ready one is settled only once its check exists; until then the
  // main button shows the loader while the dialog is probing.
  return !wslDistroReady(state.distroProbes[selected]) || state.kestruneChecks[selected] !== undefined
}
