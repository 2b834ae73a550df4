// Finds the snapshots that conversations can still take back. It reads the stored texts and not single fields, so that
// it also finds what other versions have written.

import { existsSync, readdirSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { setTimeout as sleep } from "node:timers/promises"
import { isRecord } from "#common/json.ts"
import { isLocked } from "#common/node/lock-file.ts"

export interface References {
  /** Maps each snapshot to the files that changed after or before it. */
  readonly files: Map<string, Set<string>>
  /** Snapshots of tools whose server has died. Which files they have changed is only found out later. */
  readonly unfinished: Set<string>
  /** The files with what had been added to growing files then. */
  readonly additions: Set<string>
  /** A step that still runs may hold snapshots that are stored nowhere, from this time on. */
  heldSince: number
  /** When the newest database was created. An older one may be away, and its conversations with it. */
  newestDatabaseMs: number
}

/** Rows that are read at once. Other work goes on between two readings. */
const rowsAtOnce = 100

/** Fails if a database can't be read: what it refers to would seem to be free. */
export async function findReferences(databases: readonly string[], notes: string) {
  const found: References = {
    files: new Map(),
    unfinished: new Set(),
    additions: new Set(),
    heldSince: Infinity,
    newestDatabaseMs: 0
  }
  for (const file of databases) await readDatabase(file, found)
  const documents = existsSync(notes) ? readdirSync(notes, { recursive: true, encoding: "utf8" }) : []
  for (const name of documents.filter((entry) => entry.endsWith(".json"))) {
    const note = JSON.parse(readFileSync(join(notes, name), "utf8"))
    if (isTree(note.hash)) found.unfinished.add(note.hash)
    for (const [, { additions }] of note.growing ?? []) found.additions.add(additions)
  }
  return found
}

async function readDatabase(file: string, found: References) {
  using database = new DatabaseSync(file, { readOnly: true, timeout: 5000 })
  // A database that another version uses may lack some tables.
  const hasColumn = (table: string, column: string) =>
    database.prepare("SELECT 1 FROM pragma_table_info(?) WHERE name = ?").get(table, column) !== undefined

  // The second runtime stores the snapshots of a step at its end.
  const running = hasColumn("session_message", "server")
    ? database.prepare(`SELECT server, time_created AS time FROM session_message
        WHERE type = 'assistant' AND server IS NOT NULL AND data ->> '$.time.completed' IS NULL`)
    : undefined
  for (const { server, time } of running?.all() ?? []) {
    if (isLocked(join(`${file}-servers`, String(server)))) found.heldSince = Math.min(found.heldSince, Number(time))
  }

  if (hasColumn("migration", "time_completed")) {
    const created = database.prepare("SELECT min(time_completed) AS time FROM migration").get()
    found.newestDatabaseMs = Math.max(found.newestDatabaseMs, Number(created?.["time"]))
  }

  for (const [table, column] of columns) {
    if (!hasColumn(table, column)) continue
    const rows = database.prepare(`SELECT ${column} AS text FROM ${table} WHERE rowid > ? AND rowid <= ?
      AND (instr(${column}, '"type":"patch"') OR instr(${column}, '"snapshot":'))`)
    const newest = database.prepare(`SELECT max(rowid) AS id FROM ${table}`)
    // New rows come last, so that a conversation that is copied meanwhile is found too.
    for (let row = 0; row < Number(newest.get()?.["id"] ?? 0); row += rowsAtOnce) {
      for (const { text } of rows.all(row, row + rowsAtOnce)) collectSnapshots(JSON.parse(String(text)), found.files)
      await sleep(1)
    }
  }
}

/** What the two runtimes store about snapshots. */
const columns = [
  ["part", "data"],
  ["session_message", "data"],
  ["session", "revert"]
] as const

/** Adds all snapshots in a document. The files of a change stand beside its snapshots. */
function collectSnapshots(value: unknown, snapshots: References["files"]) {
  if (Array.isArray(value)) for (const item of value) collectSnapshots(item, snapshots)
  if (!isRecord(value)) return
  const files = Array.isArray(value["files"]) ? value["files"].filter((file) => typeof file === "string") : []
  for (const item of Object.values(value)) {
    if (!isTree(item)) {
      collectSnapshots(item, snapshots)
      continue
    }
    const known = snapshots.get(item) ?? new Set()
    for (const file of files) known.add(file)
    snapshots.set(item, known)
  }
}

const isTree = (value: unknown): value is string =>
  typeof value === "string" && /^([\da-f]{40}|[\da-f]{64})$/.test(value)
