// File locks that the system releases when the process ends, even if it is killed. Uses SQLite, because Node has none.

import { randomUUID } from "node:crypto"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { removeSync } from "#common/node/file-in-use.ts"

/**
 * Throws if another process has the lock. Closing the lock doesn't delete the file. By default, it waits briefly, because
 * `isLocked` in another process locks the file for a moment.
 */
export function lockFile(path: string, timeoutMs = 1000) {
  const lock = new DatabaseSync(path, { timeout: timeoutMs })
  try {
    lock.exec("PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE")
    return lock
  } catch (error) {
    lock.close()
    throw error
  }
}

export function isLocked(path: string) {
  try {
    using probe = new DatabaseSync(path, { readOnly: true })
    probe.exec("PRAGMA schema_version")
    return false
  } catch (error) {
    return isLockedError(error)
  }
}

/**
 * Tells other processes that this one uses a folder, until it ends. Any number can use it at once. A folder that can't be
 * written to is used without telling.
 */
export function markInUse(folder: string) {
  try {
    const mark = new DatabaseSync(join(folder, IN_USE), { timeout: 1000 })
    mark.exec("BEGIN; SELECT * FROM sqlite_schema")
    marks.push(mark)
  } catch (error) {
    console.warn(`${folder} can't be marked as in use`, error)
  }
}

/** Whether another process has called `markInUse`. If so, the answer takes a second. */
export function isInUse(folder: string) {
  try {
    lockFile(join(folder, IN_USE)).close()
    return false
  } catch (error) {
    return isLockedError(error)
  }
}

const IN_USE = ".in-use"
/** Without a reference, the garbage collector would close them. */
const marks: DatabaseSync[] = []

/** Without file locks, SQLite takes every file for one that another process has locked. */
export function supportsLocks(folder: string) {
  const file = join(folder, `lock-${randomUUID()}`)
  try {
    lockFile(file).close()
    return true
  } catch (error) {
    return !isLockedError(error)
  } finally {
    removeSync(file)
  }
}

/** Whether `lockFile` has failed because another process has the lock. */
export const isLockedError = (error: unknown) => (error as { readonly errcode?: number }).errcode === SQLITE_BUSY

const SQLITE_BUSY = 5
