// Delays the first prompt of a draft until the server has loaded the models and agents of its directory.

import { type Accessor, onCleanup, onMount, untrack } from "solid-js"
import { createState } from "#renderer/kit/state.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useDraftID } from "#renderer/prompt/state/prompt.ts"
import { checkDraftConnection } from "#renderer/session/draft/readiness/connection.ts"
import {
  createSessionPreparation,
  type PreparationFailure,
  type PreparationPhase
} from "#renderer/session/draft/readiness/preparation.ts"
import { useSessionSlots } from "#renderer/session/slots.ts"
import { useManagedWorkspaces } from "#renderer/state/project/managed-workspaces.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { isCorrectable } from "#renderer/sync/server/error.ts"
import { useServerBundle, useServerSDK } from "#renderer/sync/server/server-choice.ts"
import { useSync } from "#renderer/sync/sync.ts"

export type NewSessionReadiness = ReturnType<typeof createNewSessionReadiness>

interface ReadinessState {
  phase: PreparationPhase
  error?: PreparationFailure | undefined
  /** The error of the server, if the user can correct its cause: the folder is missing, or a file in it has a mistake. */
  cause?: unknown
  /** Whether a preparation has succeeded. */
  ready: boolean
  /** Whether a prompt is waiting for the preparation. */
  waiting: boolean
}

/** `model` is the model of the first prompt. */
export function createNewSessionReadiness(model: Accessor<{ provider: { id: string } } | undefined>) {
  const sdk = useSDK()
  const sync = useSync()
  const server = useServerSDK()
  const draftID = useDraftID()
  const account = useManagedWorkspaces()
  const bundle = useServerBundle({ server: () => server().server })
  const { checkConnection } = useSessionSlots()
  const [state, update] = createState<ReadinessState>({ phase: "idle", ready: false, waiting: false })
  const { modelPickerProvider: gateway } = usePlatform()
  const connectionScope = () => [account?.identity, server().scope]
  const scope = () => JSON.stringify([...connectionScope(), draftID()])
  let isDisposed = false

  const loadProviders = (directory: string) =>
    bundle().queryClient.ensureQueryData(bundle().sync.queryOptions.providers(directory))

  /** Checks the cloud connection only if the prompt goes to the cloud's models. Other providers work without it. */
  async function checkCloud() {
    // The default model is known only after the providers have loaded.
    await loadProviders(sdk().directory)
    const provider = untrack(model)?.provider.id
    if (!checkConnection || (provider && provider !== gateway)) return undefined
    return checkDraftConnection(JSON.stringify(connectionScope()), checkConnection)
  }

  const preparation = createSessionPreparation({
    scope,
    check: checkConnection && checkCloud,
    // Doesn't pass on the abort signal, because other callers share these queries, and a retry after a timeout joins
    // them.
    async prepare(_id, directory = sdk().directory) {
      const { queryClient, sync } = bundle()
      await Promise.all([loadProviders(directory), queryClient.ensureQueryData(sync.queryOptions.agents(directory))])
      return directory
    },
    async commit() {
      update((draft) => (draft.ready = true))
      void sync().retry()
    },
    update(phase, error, cause) {
      if (error) checkDraftConnection.clear()
      update((draft) => Object.assign(draft, { phase, error, cause: isCorrectable(cause) ? cause : undefined }))
    }
  })
  const run = () => preparation.run(sdk().directory)

  onMount(run)
  onCleanup(() => {
    isDisposed = true
    preparation.cancel(true)
  })

  async function beforeSubmit() {
    const startScope = scope()
    update((draft) => (draft.waiting = true))
    await run()
    update((draft) => (draft.waiting = false))
    return !isDisposed && scope() === startScope && state.ready && !state.error
  }

  return { state, retry: run, beforeSubmit }
}
