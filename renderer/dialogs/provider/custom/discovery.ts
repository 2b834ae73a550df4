// Holds the models that the form has found at its address, and which of them the user wants.

import { onCleanup } from "solid-js"
import type { DiscoveredModel, DiscoveryInput } from "#common/records/model-discovery.ts"
import {
  carriesCredentials,
  describeFailure,
  discoverModels,
  rejectsCredentials
} from "#renderer/dialogs/provider/discover.ts"
import { createState, snapshot } from "#renderer/kit/state.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

/**
 * Runs one model discovery at a time and keeps its outcome in a store that the form reads. A load
 * ends in a model list, a failure text or a rejection of the credentials, and an abort discards
 * it. The user's choice is stored as excluded ids, so models found later are selected by default.
 * Changed credentials cancel the request and restore the list found without any; a reset forgets
 * that list and the exclusions too.
 */
interface DiscoveryState {
  models?: readonly DiscoveredModel[] | undefined
  excluded: string[]
  pending: boolean
  error?: string | undefined
  /** The service has rejected the credentials in the form. */
  authRejected: boolean
}

export function createCustomProviderModelDiscovery() {
  const sdk = useServerSDK()
  const { t } = useLanguage()
  const [store, update] = createState<DiscoveryState>({ excluded: [], pending: false, authRejected: false })
  // An explicit undefined in the change is assigned as well, which is how setModels clears an old
  // list or error.
  const set = (change: Partial<DiscoveryState>) => update((draft) => Object.assign(draft, snapshot(change)))
  let request: AbortController | undefined
  /** Found without credentials, so they stay valid when those change. */
  let publicModels: readonly DiscoveredModel[] | undefined
  onCleanup(() => request?.abort())

  /** Returns whether the models were loaded. */
  async function load(input: DiscoveryInput) {
    if (store.pending) return false
    const { signal } = (request = new AbortController())
    // A standing rejection keeps its message during the retry.
    set({ pending: true, error: store.authRejected ? store.error : undefined })
    const result = await discoverModels(sdk(), input, signal)
    // Whoever aborted has already reset the state, and a newer request may own it by now, so
    // nothing is written.
    if (signal.aborted) return false
    if ("models" in result) {
      if (!carriesCredentials(input)) publicModels = result.models
      setModels(result.models)
      return true
    }
    const rejected = rejectsCredentials(result, input)
    // A failure of another kind doesn't disprove an earlier rejection, so the rejection and its
    // text stay.
    if (store.authRejected && !rejected) set({ pending: false })
    else set({ pending: false, authRejected: rejected, error: describeFailure(result, input, t) })
    return false
  }

  const setModels = (models: readonly DiscoveredModel[] | undefined) =>
    set({ models, pending: false, error: undefined, authRejected: false })

  function credentialsChanged() {
    request?.abort()
    setModels(publicModels)
  }

  function reset() {
    publicModels = undefined
    credentialsChanged()
    set({ excluded: [] })
  }

  return {
    store,
    load,
    reset,
    credentialsChanged,
    selected: () => store.models?.filter(({ id }) => !store.excluded.includes(id)),
    // Removing the ids before adding them avoids duplicates: with a excluded, switching off a and
    // b gives a, b.
    toggle: (ids: readonly string[], on: boolean) =>
      set({ excluded: [...store.excluded.filter((id) => !ids.includes(id)), ...(on ? [] : ids)] })
  }
}
