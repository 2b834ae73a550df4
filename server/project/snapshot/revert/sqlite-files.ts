// SQLite keeps the latest changes to a database in a journal beside it, until the last program closes the database. One that
// was killed leaves its journal behind, and the next program that opens the database applies it.

import { closeSync, lstatSync, openSync, readSync } from "node:fs"
import { DatabaseSync } from "node:sqlite"
import { toPath } from "#server/runtime/file/name-bytes.ts"

/** Returns the name of the database to which a journal belongs, and any other name as it is. */
export const databaseOf = (name: string) => name.replace(/-(journal|wal|shm)$/, "")

/** Returns the names of the journals that a database can have. "-shm" is only an index of "-wal", and is made anew. */
export const journalsOf = (database: string) => ["-journal", "-wal"].map((ending) => `${database}${ending}`)

export const exists = (file: string) => lstatSync(toPath(file), { throwIfNoEntry: false }) !== undefined

export const isDatabase = (file: string) => startOf(file).toString("latin1") === "SQLite format 3\0"

/** How "-journal" and "-wal" begin. One that isn't needed may be kept, with zeros at its start. */
const journalStarts = ["d9d505f9", "377f0682", "377f0683"]

export const isJournal = (content: Buffer) => [...journalStarts, "00000000"].includes(content.toString("hex", 0, 4))

/** Whether a part of the database is in a journal. A program is using it, or was killed. */
export const hasJournal = (database: string) =>
  journalsOf(database).some((file) => journalStarts.includes(startOf(file).toString("hex", 0, 4)))

/** Has SQLite apply and delete the journals. Returns false if it leaves one, because a program is using the database. */
export function applyJournals(file: string) {
  // SQLite would harm one that is encrypted.
  if (!isDatabase(file)) return false
  try {
    using database = new DatabaseSync(toPath(file))
    database.exec("PRAGMA schema_version")
    // Some programs keep an empty journal. It is deleted when this mode ends.
    if (database.prepare("PRAGMA journal_mode").get()?.["journal_mode"] !== "wal")
      database.exec("PRAGMA journal_mode = PERSIST; PRAGMA journal_mode = DELETE")
  } catch {
    // The database is locked or damaged, or the disk is full.
  }
  return !journalsOf(file).some(exists)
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

/** Returns nothing for a folder or a file that can't be read. */
function startOf(file: string) {
  const start = Buffer.alloc(16)
  try {
    const path = toPath(file)
    // An exception for each missing journal would take long.
    if (lstatSync(path, { throwIfNoEntry: false })?.isFile() !== true) return Buffer.of()
    const descriptor = openSync(path, "r")
    const length = readSync(descriptor, start)
    closeSync(descriptor)
    return start.subarray(0, length)
  } catch {
    return Buffer.of()
  }
}
