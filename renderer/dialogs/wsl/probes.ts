// Decides what the dialog asks the main process on its own.

import { createEffect, createSignal, on } from "solid-js"
import type { InstalledDistro, WslServersState } from "#common/bridge/wsl.ts"
import { isUnsupported } from "#renderer/dialogs/wsl/distros.ts"
import { wslDistroReady } from "#renderer/dialogs/wsl/readiness.ts"
import type { Platform } from "#renderer/platform/platform.ts"

interface ProbeInput {
  state: WslServersState | undefined
  view: "main" | "catalog"
  adding: boolean
  busy: boolean
  selectedDistro: string | null
  addableInstalledDistros: readonly InstalledDistro[]
}

type Probes = Pick<NonNullable<Platform["wslServers"]>, "probeRuntime" | "refreshDistros" | "probeAddable">

/**
 * Requests missing information from the main process, one request at a time. A request without a result isn't repeated
 * until the user acts, so that a WSL that doesn't respond causes no chain of errors.
 */
export function useWslAddServerProbes(
  input: () => ProbeInput,
  api: Probes | undefined,
  onError: (error: unknown) => void
) {
  const [running, setRunning] = createSignal<string>()
  const requestedKeys = new Set<string>()

  const requests = {
    runtime: () => api?.probeRuntime(),
    distros: () => api?.refreshDistros(),
    addable: (distros: string[]) => api?.probeAddable(distros)
  }

  createEffect(
    on([input, running], async ([current]) => {
      const command = running() === undefined ? addServerProbePlan(current) : undefined
      if (!command || requestedKeys.has(command.key)) return
      requestedKeys.add(command.key)
      setRunning(command.kind)
      try {
        await (command.kind === "addable" ? requests.addable(command.distros) : requests[command.kind]())
      } catch (error) {
        onError(error)
      }
      setRunning(undefined)
    })
  )

  return { probingAddable: () => running() === "addable", resetProbeFailure: () => requestedKeys.clear() }
}

/** `key` identifies the missing information. */
type ProbeCommand =
  | { kind: "runtime"; key: "runtime" }
  | { kind: "distros"; key: "distros" }
  | { kind: "addable"; key: string; distros: string[] }

/** At most one of the two plans applies. */
export const addServerProbePlan = (input: ProbeInput): ProbeCommand | undefined =>
  autoProbePlan(input) ?? addableProbePlan(input)

function autoProbePlan({ state, busy }: ProbeInput): ProbeCommand | undefined {
  if (!state || busy || state.pendingRestart) return undefined
  if (!state.runtime) return { kind: "runtime", key: "runtime" }
  const isListed = state.installed.length > 0 || state.online.length > 0
  return state.runtime.available && !isListed ? { kind: "distros", key: "distros" } : undefined
}

/** Checks the selected distribution first, since the user waits for it. */
function addableProbePlan(input: ProbeInput): ProbeCommand | undefined {
  const { state, selectedDistro } = input
  if (!state?.runtime?.available || state.pendingRestart || state.job) return undefined
  if (input.view !== "main" || input.adding) return undefined
  const usable = input.addableInstalledDistros.filter((distro) => !isUnsupported(distro)).map(({ name }) => name)
  const distros = usable.toSorted((a, b) => Number(b === selectedDistro) - Number(a === selectedDistro))
  const missing = distros.flatMap((name) => {
    const probe = state.distroProbes[name]
    if (!probe) return `distro:${name}`
    return wslDistroReady(probe) && !state.kestruneChecks[name] ? `kestrune:${name}` : []
  })
  return missing.length > 0 ? { kind: "addable", key: missing.join("|"), distros } : undefined
}
