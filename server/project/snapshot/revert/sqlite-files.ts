// SQLite keeps the latest changes to a database in a journal beside it, until the last program closes the database. One that
// was killed leaves its journal behind, and the next program that opens the database applies it.

import { closeSync, lstatSync, openSync, readSync } from "node:fs"
import { DatabaseSync } from "node:sqlite"
import { toPath } from "#server/runtime/file/name-bytes.ts"

const journalName = /-(journal|shm|wal)$/

/** Returns the name of the database to which a journal belongs, and any other name as it is. */
export const databaseOf = (name: string) => name.replace(journalName, "")

/** Returns the names of the journals that a database can have. */
export const journalsOf = (database: string) => ["-journal", "-wal"].map((suffix) => `${database}${suffix}`)

export function isDatabase(file: string) {
  try {
    const path = toPath(file)
    if (!lstatSync(path).isFile()) return false
    const descriptor = openSync(path, "r")
    const start = Buffer.alloc(16)
    readSync(descriptor, start)
    closeSync(descriptor)
    return start.toString("latin1") === "SQLite format 3\0"
  } catch {
    return false
  }
}

/** Has SQLite apply and delete the journals. Returns false if it leaves one, because a program is using the database. */
export function applyJournals(file: string) {
  const hasJournal = () =>
    journalsOf(file).some((journal) => lstatSync(toPath(journal), { throwIfNoEntry: false }) !== undefined)
  // SQLite would create a database that is missing.
  if (!hasJournal() || !isDatabase(file)) return true
  try {
    using database = new DatabaseSync(toPath(file))
    database.exec("PRAGMA schema_version")
    // Some programs keep an empty journal. It is deleted when this mode ends.
    if (database.prepare("PRAGMA journal_mode").get()?.["journal_mode"] !== "wal")
      database.exec("PRAGMA journal_mode = PERSIST; PRAGMA journal_mode = DELETE")
  } catch {
    // The database is locked or damaged.
  }
  return !hasJournal()
}

/** Whether SQLite can read all of it. */
export function isWhole(file: string) {
  try {
    using database = new DatabaseSync(toPath(file), { readOnly: true })
    return database.prepare("PRAGMA quick_check(1)").get()?.["quick_check"] === "ok"
  } catch {
    return false
  }
}
