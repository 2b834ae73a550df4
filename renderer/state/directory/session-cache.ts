import { useParams } from "@solidjs/router"
import { createMemo, createRoot, getOwner, onCleanup } from "solid-js"
import { ScopedKey, type ServerScope } from "#renderer/platform/scope.ts"
import { createScopedCache } from "#renderer/state/scoped-cache.ts"
import { useSDK } from "#renderer/sync/sdk.ts"

/** The key for a directory without a session. No session has this id. */
export const WORKSPACE_KEY = "__workspace__"

const MAX_CACHED_SESSIONS = 20

export interface SessionLocation {
  scope: ServerScope
  directory: string
  sessionID: string | undefined
}

/**
 * Creates a state for the open session. The states of the last sessions are cached, each in a reactive root of its own.
 */
export function useSessionState<State>(create: (location: SessionLocation) => State) {
  const sdk = useSDK()
  const params = useParams<{ id?: string }>()
  const owner = getOwner()
  const location = () => ({ scope: sdk().scope, directory: sdk().directory, sessionID: params.id })
  const cache = createScopedCache(() => createRoot((dispose) => ({ state: create(location()), dispose }), owner), {
    maxEntries: MAX_CACHED_SESSIONS,
    dispose: (entry) => entry.dispose()
  })
  onCleanup(cache.clear)

  return createMemo(() => {
    const { scope, directory, sessionID = WORKSPACE_KEY } = location()
    return cache.get(ScopedKey.from(scope, directory, sessionID)).state
  })
}
