import type { Platform } from "#renderer/platform/platform.ts"
import { ServerScope, SessionStateKey } from "#renderer/platform/scope.ts"
import { removePersisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"

export const MAX_SESSION_KEYS = 50

/** Returns the keys to drop if there are more than `max`: first those without a time, then the least recently used. */
export function pruneSessionKeys(input: {
  keys: readonly string[]
  max: number
  usedAt: (key: string) => number | undefined
  keep: (key: string) => boolean
}) {
  const surplus = input.keys.length - input.max
  if (surplus <= 0) return []
  return input.keys
    .filter((key) => !input.keep(key))
    .sort((a, b) => (input.usedAt(a) ?? 0) - (input.usedAt(b) ?? 0))
    .slice(0, surplus)
}

/**
 * Removes the state that is stored for a session's view. Keeps the unsent prompt, which the user has written, and the
 * terminals, which all sessions of a directory share.
 */
export function removeSessionState(sessionKey: string, platform: Platform) {
  const { scope, slug, sessionID } = SessionStateKey.parse(sessionKey)
  if (!slug) return
  removePersisted(Persist.serverScoped(scope, slug, sessionID, "file-view"), platform)
  if (scope === ServerScope.local) removePersisted({ key: legacyKey(slug, "file", sessionID) }, platform)
}

/** The storage key that older versions used for the state of a directory or session. */
export const legacyKey = (directory: string, name: string, sessionID: string | undefined, version = "v1") =>
  `${directory}/${name}${sessionID ? `/${sessionID}` : ""}.${version}`
