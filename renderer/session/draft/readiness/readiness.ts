// A draft's first prompt waits until the server knows the models and agents of its directory.

import { onCleanup, onMount } from "solid-js"
import { createState } from "#renderer/kit/state.ts"
import { useManagedWorkspaces } from "#renderer/prompt/composer/placements.ts"
import { useDraftID } from "#renderer/prompt/state/prompt.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useServerBundle, useServerSDK } from "#renderer/sync/server/context.ts"
import { missingFolder } from "#renderer/sync/server/error.ts"
import { useSessionSlots } from "../../slots.ts"
import { checkDraftConnection } from "./connection.ts"
import { createSessionPreparation, type PreparationFailure, type PreparationPhase } from "./preparation.ts"

export type NewSessionReadiness = ReturnType<typeof createNewSessionReadiness>

interface ReadinessState {
  phase: PreparationPhase
  error?: PreparationFailure | undefined
  /** The run failed because this folder is gone. */
  missingFolder?: string | undefined
  /** Some run has succeeded. */
  ready: boolean
  /** A prompt waits for the run. */
  waiting: boolean
}

export function createNewSessionReadiness() {
  const [sdk, server, draftID, account] = [useSDK(), useServerSDK(), useDraftID(), useManagedWorkspaces()]
  const [bundle, { checkConnection }] = [useServerBundle({ server: () => server().server }), useSessionSlots()]
  const [state, update] = createState<ReadinessState>({ phase: "idle", ready: false, waiting: false })
  const connectionScope = () => [account?.identity, server().scope]
  const scope = () => JSON.stringify([...connectionScope(), draftID()])
  let isDisposed = false

  const preparation = createSessionPreparation({
    scope,
    check: checkConnection && (() => checkDraftConnection(JSON.stringify(connectionScope()), checkConnection)),
    // The run's signal stays out of these fetches: others wait for them too, and a retry after the time limit joins them.
    async prepare(_id, directory = sdk().directory) {
      const { queryClient, sync } = bundle()
      await Promise.all([
        queryClient.ensureQueryData(sync.queryOptions.providers(directory)),
        queryClient.ensureQueryData(sync.queryOptions.agents(directory))
      ])
      return directory
    },
    commit: async () => update((draft) => (draft.ready = true)),
    update(phase, error, cause) {
      if (error) checkDraftConnection.clear()
      update((draft) => Object.assign(draft, { phase, error, missingFolder: missingFolder(cause) }))
    }
  })
  const run = () => preparation.run(sdk().directory)

  onMount(run)
  onCleanup(() => {
    isDisposed = true
    preparation.cancel(true)
  })

  async function beforeSubmit() {
    const asked = scope()
    update((draft) => (draft.waiting = true))
    await run()
    update((draft) => (draft.waiting = false))
    return !isDisposed && scope() === asked && state.ready && !state.error
  }

  return { state, retry: run, beforeSubmit }
}
