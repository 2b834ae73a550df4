// The stored list of a workspace's terminals, and where it is stored.

import { isRecord } from "#common/json.ts"
import { base64Encode } from "#renderer/platform/base64.ts"
import type { Platform } from "#renderer/platform/platform.ts"
import { ServerScope } from "#renderer/platform/scope.ts"
import { removePersisted } from "#renderer/platform/storage/persisted.ts"
import { Persist, type PersistTarget } from "#renderer/platform/storage/target.ts"
import { titleNumber } from "#renderer/terminal/list/title.ts"

export interface TerminalState {
  active?: string | undefined
  all: TerminalEntry[]
}

/** Only entries that earlier versions stored contain a screen. */
export interface TerminalEntry extends SavedScreen {
  /** Id of the server's pseudo-terminal. */
  id: string
  title: string
  /** 0 if the terminal has none. */
  titleNumber: number
}

export interface SavedScreen {
  /** Control sequences that paint the screen. */
  buffer?: string
  /** Position up to which the screen shows the output. */
  cursor?: number
  rows?: number
  cols?: number
  scrollY?: number
}

export const terminalTarget = (scope: ServerScope, directory: string, sessionIDs: string[] = []): PersistTarget => ({
  ...Persist.serverWorkspace(scope, directory, "terminal", legacyKeys(scope, directory, sessionIDs)),
  migrate: migrateTerminalState
})

/** Empties the stored list, and those on display. The terminals on the server keep running. */
export function clearWorkspaceTerminals(
  directory: string,
  sessionIDs: string[],
  platform: Platform,
  scope: ServerScope = ServerScope.local
) {
  const target = terminalTarget(scope, directory, sessionIDs)
  removePersisted(target, platform)
  for (const key of target.legacy ?? []) removePersisted({ key }, platform)
}

export function migrateTerminalState(stored: unknown) {
  if (!isRecord(stored)) return stored
  const entries = Array.isArray(stored["all"]) ? stored["all"].flatMap((item) => parseTerminalEntry(item) ?? []) : []
  const all = entries.filter((entry, index) => entries.findIndex(({ id }) => id === entry.id) === index)
  const active = all.find(({ id }) => id === stored["active"]) ?? all[0]
  return { active: active?.id, all } satisfies TerminalState
}

/** Returns the smallest number that no terminal uses or has reserved. */
export function nextTitleNumber(entries: readonly TerminalEntry[], reserved: Iterable<number> = []) {
  const used = new Set([...reserved, ...entries.map((entry) => entry.titleNumber || titleNumber(entry.title))])
  let number = 1
  while (used.has(number)) number++
  return number
}

export function trimTerminal(entry: TerminalEntry) {
  delete entry.buffer
  delete entry.cursor
  delete entry.scrollY
}

function parseTerminalEntry(stored: unknown): TerminalEntry | undefined {
  if (!isRecord(stored) || typeof stored["id"] !== "string" || !stored["id"]) return undefined
  const title = typeof stored["title"] === "string" ? stored["title"] : ""
  const number = stored["titleNumber"]
  const entry: TerminalEntry = {
    id: stored["id"],
    title,
    titleNumber: isFiniteNumber(number) && number > 0 ? number : (titleNumber(title) ?? 0)
  }
  if (typeof stored["buffer"] === "string") entry.buffer = stored["buffer"]
  for (const field of ["rows", "cols", "scrollY", "cursor"] as const) {
    const value = stored[field]
    if (isFiniteNumber(value)) entry[field] = value
  }
  return entry
}

const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value)

function legacyKeys(scope: ServerScope, directory: string, sessionIDs: string[]) {
  if (scope !== ServerScope.local) return []
  const slug = base64Encode(directory)
  return [...sessionIDs.map((id) => `${slug}/terminal/${id}.v1`), `${slug}/terminal.v1`]
}
