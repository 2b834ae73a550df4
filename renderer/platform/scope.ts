// Keys that separate stored state by server and by session.

import { isRecord } from "#common/json.ts"

/** Paths, URLs and ids never contain this character. */
const SEPARATOR = "\0"

/** The owner of the state: "local" for the built-in server, otherwise the server's key. */
export type ServerScope = string
export const ServerScope = {
  local: "local",
  /** `canonicalLocalKey` is the key of a server that replaces the built-in one, as in a browser. */
  fromServerKey: (key: string, canonicalLocalKey?: string): ServerScope =>
    key === canonicalLocalKey ? ServerScope.local : key
}

/** A directory's slug, followed by "/" and the session's id if there is a session. */
export type SessionRouteKey = string
export const SessionRouteKey = {
  fromRoute: (slug: string | undefined, sessionID?: string): SessionRouteKey =>
    sessionID ? `${slug ?? ""}/${sessionID}` : (slug ?? ""),
  fromLegacy: (key: string): SessionRouteKey => key
}

export type SessionStateKey = string
export const SessionStateKey = {
  from: (scope: ServerScope, route: SessionRouteKey): SessionStateKey => ScopedKey.from(scope, route),
  /** Older keys contain only the route, and belong to the local server. */
  parse(key: SessionStateKey) {
    const at = key.indexOf(SEPARATOR)
    const route: SessionRouteKey = key.slice(at + 1)
    const [slug = "", sessionID] = route.split("/")
    return { scope: at < 0 ? ServerScope.local : key.slice(0, at), route, slug, sessionID }
  }
}

export const ScopedKey = {
  from: (scope: ServerScope, ...parts: string[]) => [scope, ...parts].join(SEPARATOR),
  /** The common prefix of all keys that have these parts and at least one more. */
  prefix: (scope: ServerScope, ...parts: string[]) => ScopedKey.from(scope, ...parts, "")
}

/** Assigns entries with older keys to the local server, unless it already has an entry for that route. */
export function migrateLegacySessionStateKeys(value: unknown) {
  if (!isRecord(value)) return value
  const entries = Object.entries(value)
  const migrated = new Map(entries.filter(([key]) => key.includes(SEPARATOR)))
  if (migrated.size === entries.length) return value
  for (const [route, entry] of entries.filter(([key]) => !key.includes(SEPARATOR))) {
    const key = SessionStateKey.from(ServerScope.local, SessionRouteKey.fromLegacy(route))
    if (!migrated.has(key)) migrated.set(key, entry)
  }
  return Object.fromEntries(migrated)
}
