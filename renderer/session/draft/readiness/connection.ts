import { CONNECTION_TTL_MS, type ConnectionCheck } from "#renderer/session/draft/readiness/preparation.ts"

/** Caches the connection check, so that all drafts of one account on one server share it. */
export const checkDraftConnection = createDraftConnectionCache()

export function createDraftConnectionCache(ttlMs = CONNECTION_TTL_MS) {
  // Replaced as a whole, so that an older check that is still running can't write into the new entry.
  let cached: { scope: string; succeeded?: number; pending?: ReturnType<ConnectionCheck> | undefined } | undefined

  function checkCached(scope: string, check: ConnectionCheck): ReturnType<ConnectionCheck> {
    const entry = (cached = cached?.scope === scope ? cached : { scope })
    if (Date.now() - (entry.succeeded ?? -Infinity) < ttlMs) return Promise.resolve({ ok: true })
    entry.pending ??= Promise.resolve()
      .then(check)
      .then((result) => {
        if (result?.ok) entry.succeeded = Date.now()
        return result
      })
      .finally(() => (entry.pending = undefined))
    return entry.pending
  }

  return Object.assign(checkCached, { clear: () => void (cached = undefined) })
}
