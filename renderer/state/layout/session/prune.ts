import type { Platform } from "#renderer/platform/platform.ts"
import { ServerScope, SessionStateKey } from "#renderer/platform/scope.ts"
import { removePersisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"

export const MAX_SESSION_KEYS = 50

/** What goes with a session's view, and the name in its older key. Not the unsent prompt: that is the user's writing. */
const SESSION_STATE_KEYS = [
  { key: "terminal", legacy: "terminal" },
  { key: "file-view", legacy: "file" }
]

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

export function removeSessionState(sessionKey: string, platform: Platform) {
  const { scope, slug, sessionID } = SessionStateKey.parse(sessionKey)
  if (!slug) return
  for (const { key, legacy } of SESSION_STATE_KEYS) {
    removePersisted(Persist.serverScoped(scope, slug, sessionID, key), platform)
    if (scope === ServerScope.local) removePersisted({ key: legacyKey(slug, legacy, sessionID) }, platform)
  }
}

/** Where older versions kept the state of a directory or of one of its sessions. */
export const legacyKey = (directory: string, name: string, sessionID: string | undefined, version = "v1") =>
  `${directory}/${name}${sessionID ? `/${sessionID}` : ""}.${version}`
