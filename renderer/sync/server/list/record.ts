// The stored servers and their projects, and the migration from older formats.

import type { ServerEntry } from "#common/client/client.ts"
import { isRecord } from "#common/json.ts"
import { ServerScope } from "#renderer/platform/scope.ts"
import { type HttpConnection, ServerConnection, type ServerKey } from "#renderer/sync/server/connection.ts"

export interface ServerRecord {
  list: StoredServer[]
  /** For servers whose state is not stored under their address, because they or another server have moved. */
  scopes: Record<ServerKey, ServerScope>
  projects: Record<ServerScope, ListedProject[]>
  /** The most recent first. */
  recentlyClosed: Record<ServerScope, string[]>
  lastProject: Record<ServerScope, string>
}

export interface ListedProject {
  worktree: string
  expanded: boolean
}

export type StoredServer = HttpConnection | ServerEntry | string

/** Returns the built-in servers, then the stored ones. Entries with the same key are merged. */
export function resolveServerList(builtin: readonly ServerConnection[], stored: readonly StoredServer[]) {
  const merged = new Map(builtin.map((server) => [ServerConnection.key(server), server]))
  for (const server of stored.flatMap((entry) => storedConnection(entry) ?? [])) {
    const key = ServerConnection.key(server)
    const known = merged.get(key)
    merged.set(key, { ...known, ...server, http: { ...known?.http, ...server.http } })
  }
  return [...merged.values()]
}

/** Returns undefined for an invalid entry. */
export function storedConnection(entry: StoredServer): HttpConnection | undefined {
  if (typeof entry === "string") return { type: "http", http: { url: entry } }
  if (typeof entry !== "object" || entry === null) return undefined
  const connection = "http" in entry ? entry : { http: entry }
  return typeof connection.http?.url === "string" ? { ...connection, type: "http" } : undefined
}

export function nextServerAfterRemoval(list: readonly ServerConnection[], removed: ServerKey, preferred: ServerKey) {
  const remaining = list.map(ServerConnection.key).filter((key) => key !== removed)
  return remaining.includes(preferred) ? preferred : (remaining[0] ?? preferred)
}

/** Moves the projects that are stored under the local server's address to the local scope. */
export function migrateCanonicalLocalServerState(value: unknown, canonicalKey: ServerKey | undefined) {
  const { local } = ServerScope
  if (!canonicalKey || canonicalKey === local || !isRecord(value)) return value
  const { [canonicalKey]: moved, ...projects } = isRecord(value["projects"]) ? value["projects"] : {}
  const { [canonicalKey]: last, ...lastProject } = isRecord(value["lastProject"]) ? value["lastProject"] : {}

  let migrated = value
  if (Array.isArray(moved)) {
    migrated = { ...migrated, projects: { ...projects, [local]: joinProjects(projects[local], moved) } }
  }
  if (typeof last === "string") {
    const current = typeof lastProject[local] === "string" ? lastProject[local] : last
    migrated = { ...migrated, lastProject: { ...lastProject, [local]: current } }
  }
  return migrated
}

function joinProjects(localProjects: unknown, moved: readonly unknown[]) {
  const joined: unknown[] = Array.isArray(localProjects) ? [...localProjects] : []
  const worktreeOf = (entry: unknown) => (isRecord(entry) ? entry["worktree"] : undefined)
  for (const entry of moved) {
    const worktree = worktreeOf(entry)
    if (typeof worktree !== "string" || !joined.some((known) => worktreeOf(known) === worktree)) joined.push(entry)
  }
  return joined
}

/** Removes invalid values. Every page reads this record when it starts, so they would keep the window from opening. */
export function withoutDamage(value: unknown) {
  if (!isRecord(value)) return value
  const isText = (item: unknown) => typeof item === "string"
  const byScope = (field: string, repair: (stored: unknown) => unknown) =>
    Object.fromEntries(
      Object.entries(isRecord(value[field]) ? value[field] : {}).map(([scope, stored]) => [scope, repair(stored)])
    )
  const listOf = (isValid: (item: unknown) => boolean) => (stored: unknown) =>
    Array.isArray(stored) ? stored.filter(isValid) : []
  return {
    ...value,
    scopes: byScope("scopes", (stored) => (isText(stored) ? stored : "")),
    projects: byScope(
      "projects",
      listOf((item) => isRecord(item) && isText(item["worktree"]))
    ),
    recentlyClosed: byScope("recentlyClosed", listOf(isText)),
    lastProject: byScope("lastProject", (stored) => (isText(stored) ? stored : ""))
  }
}
