// Removes deleted texts from the file of an SQLite database, and so from the user's backups.

import { DatabaseSync } from "node:sqlite"
import { lockOpening } from "#common/node/sqlite-log.ts"

/** By default, deleted texts stay in the file until their place is needed. This fills it with zeros. */
export const eraseDeletedStatement = "PRAGMA secure_delete = ON"

/** Rebuilding this much takes about a second on a busy computer. */
const MAX_REBUILT_BYTES = 64 * 1024 * 1024
/** The value of `user_version` after the first rebuild, which removes what earlier versions have left. */
const REBUILT = 1

/**
 * Gives back the space of a mostly empty database. Has to be called after the database was closed, when the program ends. If
 * it is interrupted, SQLite restores the file the next time.
 */
export function shrinkDatabase(file: string) {
  try {
    using _ = lockOpening(file, 0)
    using database = new DatabaseSync(file)
    if (isWorthRebuilding(database)) database.exec(`VACUUM; PRAGMA user_version = ${REBUILT}`)
  } catch {
    // Another process is using the database, or the disk is full. The file stays as it is.
  }
}

function isWorthRebuilding(database: DatabaseSync) {
  const valueOf = (name: string) => Object.values(database.prepare(`PRAGMA ${name}`).get() ?? {})[0]
  const pages = Number(valueOf("page_count"))
  const usedPages = pages - Number(valueOf("freelist_count"))
  if (usedPages * Number(valueOf("page_size")) > MAX_REBUILT_BYTES) return false
  // Another process is using the database if there is still a write-ahead log.
  return valueOf("journal_mode") !== "wal" && (usedPages < pages / 2 || Number(valueOf("user_version")) < REBUILT)
}
