// Locks that end with the process that holds them, also when it is killed. Node has none, but SQLite has.

import { DatabaseSync } from "node:sqlite"

/** Throws when another process holds it. The file stays when the lock is closed. */
export function lockFile(path: string) {
  // Whoever looks whether it is locked holds it for a moment.
  const lock = new DatabaseSync(path, { timeout: 1000 })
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
    return (error as { readonly errcode?: number }).errcode === sqliteBusy
  }
}

const sqliteBusy = 5
