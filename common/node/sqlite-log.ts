// SQLite keeps the latest changes to a database in a log beside it, and applies them when it next opens the file. After a
// crash, the user may have put back a backup in the meantime, and the log would destroy it.

import { closeSync, openSync, readSync, statSync } from "node:fs"
import { dirname } from "node:path"
import type { DatabaseSync } from "node:sqlite"
import { moveSync, retryWhileInUseSync } from "#common/node/file-in-use.ts"
import { isLockedError, lockFile, supportsLocks } from "#common/node/lock-file.ts"
import { NO_FILE_LOCKS } from "#common/phrases/no-locks.ts"

/**
 * Must be held from before `setForeignLogsAside` until the write-ahead log is on, and while the log is removed at the end.
 * Otherwise, a process that starts at the same time could take the log for a foreign one.
 */
export function lockOpening(file: string, timeoutMs?: number) {
  try {
    return lockFile(`${file}-lock`, timeoutMs)
  } catch (error) {
    if (isLockedError(error) && !supportsLocks(dirname(file))) throw new Error(NO_FILE_LOCKS)
    throw error
  }
}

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

// https://sqlite.org/fileformat.html describes the formats of the database and of its logs.

/** Enough for the header of each. */
const HEADER_BYTES = 100
const DATABASE_START = "SQLite format 3\0"
const WRITE_AHEAD = 2

/** Only the first page of a database begins like this. */
const isFirstPage = (page: Buffer) => page.toString("latin1").startsWith(DATABASE_START)
const writeFormatOf = (database: Buffer) => database[18]
/** Returns how often the database has been changed. */
const changeCountOf = (database: Buffer) => database.readUInt32BE(24)

function isForeign(log: string, file: string) {
  // The log is read first, because another process may be changing both.
  const changeCount = changeCountBefore(log)
  if (changeCount === undefined) return false
  const isEmpty = !statSync(file, { throwIfNoEntry: false })?.size
  const database = isEmpty ? Buffer.alloc(HEADER_BYTES) : readHeader(file)
  // After a power cut, the log may have the page that a damaged file lacks.
  if (!isEmpty && !isFirstPage(database)) return false
  const lacksLog = log.endsWith("-wal") && writeFormatOf(database) !== WRITE_AHEAD
  return lacksLog || changeCountOf(database) < changeCount
}

/** Returns how often the file had been changed before the log began, as far as the log tells. */
function changeCountBefore(log: string) {
  const logBytes = statSync(log, { throwIfNoEntry: false })?.size ?? 0
  if (logBytes === 0) return undefined
  const isJournal = log.endsWith("-journal")
  const { firstPage, pageBytes, bytesBetween } = (isJournal ? journalPages : writeAheadPages)(readHeader(log))
  if (pageBytes === 0) return 0
  for (let position = firstPage; position < logBytes; position += pageBytes + bytesBetween) {
    const page = readHeader(log, position)
    // A journal has the first page as it was before the change.
    if (!isFirstPage(page)) continue
    return isJournal ? changeCountOf(page) : changeCountOf(page) - 1
  }
  return 0
}

/** Where a rollback journal has its pages: each stands between its number and its checksum. */
function journalPages(header: Buffer) {
  const [numberBytes, checksumBytes] = [4, 4]
  const headerBytes = header.readUInt32BE(20)
  return {
    firstPage: headerBytes + numberBytes,
    pageBytes: header.readUInt32BE(24),
    bytesBetween: checksumBytes + numberBytes
  }
}

/** Where a write-ahead log has its pages: each has a header of its own. */
function writeAheadPages(header: Buffer) {
  const [headerBytes, pageHeaderBytes] = [32, 24]
  return { firstPage: headerBytes + pageHeaderBytes, pageBytes: header.readUInt32BE(8), bytesBetween: pageHeaderBytes }
}

function readHeader(path: string, position = 0) {
  const bytes = Buffer.alloc(HEADER_BYTES)
  const file = openSync(path, "r")
  readSync(file, bytes, 0, bytes.length, position)
  closeSync(file)
  return bytes
}
