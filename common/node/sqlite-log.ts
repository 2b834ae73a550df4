// SQLite keeps the latest changes to a database in a log beside it, and applies them when it next opens the file. After a
// crash, the user may have put back a backup in the meantime, and the log would destroy it.

import { closeSync, existsSync, openSync, readSync, statSync } from "node:fs"
import type { DatabaseSync } from "node:sqlite"
import { moveSync, retryWhileInUseSync } from "#common/node/file-in-use.ts"
import { lockFile } from "#common/node/lock-file.ts"

/**
 * Must be held from before `setForeignLogsAside` until the write-ahead log is on, and while the log is removed at the end.
 * Otherwise, a process that starts at the same time could take the log for a foreign one.
 */
export const lockOpening = (file: string, timeoutMs?: number) => lockFile(`${file}-lock`, timeoutMs)

/**
 * Renames the logs that were written for another state of the file, and returns their new names. Must be called before
 * this process opens the database: reading the file in another way releases SQLite's locks on it.
 */
export function setForeignLogsAside(file: string) {
  const keptLogs = [`${file}-wal`, `${file}-journal`].map((log) => setAsideIfForeign(log, file))
  return keptLogs.filter((keptAt) => keptAt !== undefined)
}

function setAsideIfForeign(log: string, file: string) {
  try {
    if (!retryWhileInUseSync(() => isForeign(log, file))) return undefined
    const keptAt = `${log}.foreign-${Date.now()}`
    moveSync(log, keptAt)
    return keptAt
  } catch (error) {
    // A process that is closing the database has just deleted its log.
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined
    throw error
  }
}

/**
 * Applies and deletes the write-ahead log, so that the file says that it has none. As this counts as a change, it also
 * tells later logs from those of older copies, and is done before a log is begun too.
 */
export const removeLogStatement = "PRAGMA journal_mode = DELETE"

export function removeLog(database: DatabaseSync) {
  try {
    database.exec(removeLogStatement)
  } catch {
    // Another process is using the database, or the disk is full. The log stays.
  }
}

export function closeWithoutLog(file: string, database: DatabaseSync) {
  try {
    using _ = lockOpening(file)
    removeLog(database)
  } catch {
    // Another process is opening the database. The log stays.
  }
  database.close()
}

/** https://sqlite.org/fileformat.html describes the formats. */
function isForeign(log: string, file: string) {
  // The log is read first, because another process may be changing both.
  const changeCount = changeCountBefore(log)
  if (changeCount === undefined) return false
  const header = existsSync(file) ? readBytes(file, 0) : Buffer.alloc(100)
  const hasWriteAheadLog = header[18] === 2
  return (log.endsWith("-wal") && !hasWriteAheadLog) || header.readUInt32BE(24) < changeCount
}

/** Returns how often the file had been changed before the log began, as far as the log tells. */
function changeCountBefore(log: string) {
  const size = statSync(log, { throwIfNoEntry: false })?.size ?? 0
  if (size === 0) return undefined
  const header = readBytes(log, 0)
  const isJournal = log.endsWith("-journal")
  const [first, pageBytes, otherBytes] = isJournal
    ? [header.readUInt32BE(20) + 4, header.readUInt32BE(24), 8]
    : [56, header.readUInt32BE(8), 24]
  for (let position = first; position < size && pageBytes > 0; position += pageBytes + otherBytes) {
    const page = readBytes(log, position)
    // Only the first page of a database begins like this. A journal has it as it was before the change.
    if (page.toString("latin1", 0, 16) === "SQLite format 3\0") return page.readUInt32BE(24) - (isJournal ? 0 : 1)
  }
  return 0
}

function readBytes(path: string, position: number) {
  const bytes = Buffer.alloc(100)
  const file = openSync(path, "r")
  readSync(file, bytes, 0, bytes.length, position)
  closeSync(file)
  return bytes
}
