// A draft's first prompt waits until the server knows the models and agents of its directory.

import { type Accessor, onCleanup, onMount, untrack } from "solid-js"
import { createState } from "#renderer/kit/state.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useManagedWorkspaces } from "#renderer/prompt/composer/placements.ts"
import { useDraftID } from "#renderer/prompt/state/prompt.ts"
import { checkDraftConnection } from "#renderer/session/draft/readiness/connection.ts"
import {
  createSessionPreparation,
  type PreparationFailure,
  type PreparationPhase
} from "#renderer/session/draft/readiness/preparation.ts"
import { useSessionSlots } from "#renderer/session/slots.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { missingFolder } from "#renderer/sync/server/error.ts"
import { useServerBundle, useServerSDK } from "#renderer/sync/server/server-choice.ts"
import { useSync } from "#renderer/sync/sync.ts"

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

/** The model is that of the first prompt. */
export function createNewSessionReadiness(model: Accessor<{ provider: { id: string } } | undefined>) {
  const [sdk, sync, server, draftID, account] = [
    useSDK(),
    useSync(),
    useServerSDK(),
    useDraftID(),
    useManagedWorkspaces()
  ]
  const [bundle, { checkConnection }] = [useServerBundle({ server: () => server().server }), useSessionSlots()]
  const [state, update] = createState<ReadinessState>({ phase: "idle", ready: false, waiting: false })
  const { modelPickerProvider: gateway } = usePlatform()
  const connectionScope = () => [account?.identity, server().scope]
  const scope = () => JSON.stringify([...connectionScope(), draftID()])
  let isDisposed = false

  const loadProviders = (directory: string) =>
    bundle().queryClient.ensureQueryData(bundle().sync.queryOptions.providers(directory))

  /** A model of the user's own answers although the cloud is away, as it does in a conversation that has begun. */
  async function connect() {
    // Before that it is not known which model it will be.
    await loadProviders(sdk().directory)
    const provider = untrack(model)?.provider.id
    if (!checkConnection || (provider && provider !== gateway)) return undefined
    return checkDraftConnection(JSON.stringify(connectionScope()), checkConnection)
  }

  const preparation = createSessionPreparation({
    scope,
    check: checkConnection && connect,
    // The run's signal stays out of these fetches: others wait for them too, and a retry after the time limit joins them.
    async prepare(_id, directory = sdk().directory) {
      const { queryClient, sync } = bundle()
      await Promise.all([loadProviders(directory), queryClient.ensureQueryData(sync.queryOptions.agents(directory))])
      return directory
    },
    async commit() {
      update((draft) => (draft.ready = true))
      sync().retry()
    },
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
