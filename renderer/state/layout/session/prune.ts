import type { Platform } from "#renderer/platform/platform.ts"
import { ServerScope, SessionStateKey } from "#renderer/platform/scope.ts"
import { removePersisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"

export const MAX_SESSION_KEYS = 50

/** The keys to drop: the least recently used beyond `max`, and of those never used the first stored. */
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
 * What goes with a session's view. The unsent prompt does not, since it is the user's writing, nor do the terminals:
 * all sessions of a directory share them, and their programs run on.
 */
export function removeSessionState(sessionKey: string, platform: Platform) {
  const { scope, slug, sessionID } = SessionStateKey.parse(sessionKey)
  if (!slug) return
  removePersisted(Persist.serverScoped(scope, slug, sessionID, "file-view"), platform)
  if (scope === ServerScope.local) removePersisted({ key: legacyKey(slug, "file", sessionID) }, platform)
}

/** Where older versions kept the state of a directory or of one of its sessions. */
export const legacyKey = (directory: string, name: string, sessionID: string | undefined, version = "v1") =>
  `${directory}/${name}${sessionID ? `/${sessionID}` : ""}.${version}`
