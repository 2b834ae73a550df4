// The keys under which state is kept apart by server and by session.

import { isRecord } from "#common/json.ts"

/** No path, address or id holds this character. */
const SEPARATOR = "\0"

/** Whose state this is: "local" for the built-in server, else the server's key. */
export type ServerScope = string
export const ServerScope = {
  local: "local",
  /** `canonicalLocalKey` names a server that stands in for the built-in one, as the page's own does in a browser. */
  fromServerKey: (key: string, canonicalLocalKey?: string): ServerScope =>
    key === canonicalLocalKey ? ServerScope.local : key
}

/** A directory's slug, followed by "/" and the session's id where there is a session. */
export type SessionRouteKey = string
export const SessionRouteKey = {
  fromRoute: (slug: string | undefined, sessionID?: string): SessionRouteKey =>
    sessionID ? `${slug ?? ""}/${sessionID}` : (slug ?? ""),
  fromLegacy: (key: string): SessionRouteKey => key
}

export type SessionStateKey = string
export const SessionStateKey = {
  from: (scope: ServerScope, route: SessionRouteKey): SessionStateKey => ScopedKey.from(scope, route),
  /** An older key, which is a route alone, belongs to the local server. */
  parse(key: SessionStateKey) {
    const at = key.indexOf(SEPARATOR)
    const route: SessionRouteKey = key.slice(at + 1)
    const [slug = "", sessionID] = route.split("/")
    return { scope: at < 0 ? ServerScope.local : key.slice(0, at), route, slug, sessionID }
  }
}

export const ScopedKey = {
  from: (scope: ServerScope, ...parts: string[]) => [scope, ...parts].join(SEPARATOR),
  /** What all keys begin with that have these parts and more. */
  prefix: (scope: ServerScope, ...parts: string[]) => ScopedKey.from(scope, ...parts, "")
}

/** Gives the entries of older route keys to the local server, unless it has an entry of its own for that route. */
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
