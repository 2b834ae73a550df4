import { createEffect, createSignal, on } from "solid-js"
import { addServerProbePlan, type ProbeInput } from "#renderer/dialogs/wsl/probe/plan.ts"
import type { Platform } from "#renderer/platform/platform.ts"

type Probes = Pick<NonNullable<Platform["wslServers"]>, "probeRuntime" | "refreshDistros" | "probeAddable">

/**
 * Asks the main process for what is missing, one question at a time. One that has brought nothing is not asked again
 * until the user acts, so that a WSL which does not answer makes no chain of messages.
 */
export function useWslAddServerProbes(
  input: () => ProbeInput,
  api: Probes | undefined,
  onError: (error: unknown) => void
) {
  const [running, setRunning] = createSignal<string>()
  const asked = new Set<string>()

  const ask = {
    runtime: () => api?.probeRuntime(),
    distros: () => api?.refreshDistros(),
    addable: (distros: string[]) => api?.probeAddable(distros)
  }

  createEffect(
    on([input, running], async ([current]) => {
      const command = running() === undefined ? addServerProbePlan(current) : undefined
      if (!command || asked.has(command.key)) return
      asked.add(command.key)
      setRunning(command.kind)
      try {
        await (command.kind === "addable" ? ask.addable(command.distros) : ask[command.kind]())
      } catch (error) {
        onError(error)
      }
      setRunning(undefined)
    })
  )

  return { probingAddable: () => running() === "addable", resetProbeFailure: () => asked.clear() }
}
