// What the dialog finds out by itself, without being asked.

import type { InstalledDistro, WslServersState } from "#common/bridge/wsl.ts"
import { isUnsupported } from "#renderer/dialogs/wsl/distros.ts"
import { wslDistroReady } from "#renderer/dialogs/wsl/readiness.ts"

/**
 * All that the plan depends on. `busy`, `selectedDistro` and `addableInstalledDistros` have the
 * names they have in the view model, so a model can be spread into it.
 */
export interface ProbeInput {
  state: WslServersState | undefined
  view: "main" | "catalog"
  adding: boolean
  busy: boolean
  selectedDistro: string | null
  addableInstalledDistros: readonly InstalledDistro[]
}

/** `key` names what is missing. */
type ProbeCommand =
  | { kind: "runtime"; key: "runtime" }
  | { kind: "distros"; key: "distros" }
  | { kind: "addable"; key: string; distros: string[] }

/** At most one of the two has something to do. */
export const addServerProbePlan = (input: ProbeInput): ProbeCommand | undefined =>
  autoProbePlan(input) ?? addableProbePlan(input)

function autoProbePlan({ state, busy }: ProbeInput): ProbeCommand | undefined {
  if (!state || busy || state.pendingRestart) return undefined
  if (!state.runtime) return { kind: "runtime", key: "runtime" }
  // One filled list is enough. If both stay empty, the same command comes back each time, and the
  // caller has to stop the repetition by its key.
  const isListed = state.installed.length > 0 || state.online.length > 0
  return state.runtime.available && !isListed ? { kind: "distros", key: "distros" } : undefined
}

/** The selected distribution comes first, since the user waits for it. */
function addableProbePlan(input: ProbeInput): ProbeCommand | undefined {
  const { state, selectedDistro } = input
  if (!state?.runtime?.available || state.pendingRestart || state.job) return undefined
  if (input.view !== "main" || input.adding) return undefined
  const usable = input.addableInstalledDistros.filter((distro) => !isUnsupported(distro)).map(({ name }) => name)
  // The sort is stable and moves only the selected name: 甲, 乙, 丙 with 乙 selected becomes 乙, 甲, 丙.
  const distros = usable.toSorted((a, b) => Number(b === selectedDistro) - Number(a === selectedDistro))
  // A distribution that was probed but isn't ready adds nothing, so it can't keep the plan going.
  const missing = distros.flatMap((name) => {
    const probe = state.distroProbes[name]
    if (!probe) return `distro:${name}`
    return wslDistroReady(probe) && !state.kestruneChecks[name] ? `kestrune:${name}` : []
  })
  // The key changes once a gap is filled, which makes it a new question. `distros` still holds all
  // usable names, not only those with gaps.
  return missing.length > 0 ? { kind: "addable", key: missing.join("|"), distros } : undefined
}
