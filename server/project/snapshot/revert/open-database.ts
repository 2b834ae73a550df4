// Finds the SQLite databases that a program may have open: it could no longer write to one that was replaced, and would
// lose what is only in its journal.

import { closeSync, lstatSync, openSync, readlinkSync, readSync } from "node:fs"
import { readdir, realpath } from "node:fs/promises"
import { pathOf } from "#server/project/git/name.ts"

const journal = /-(wal|shm|journal)$/

/** Returns the names of these databases and of their journals. */
export async function findOpenDatabases(worktree: string, names: readonly string[]) {
  const databaseOf = (name: string) => name.replace(journal, "")
  const databases = [...new Set(names.map(databaseOf))].filter((name) => isDatabase(pathOf(worktree, name)))
  // Windows itself refuses to replace an open file.
  if (databases.length === 0 || process.platform === "win32") return new Set<string>()
  const openFiles = await listOpenFiles()
  const found = new Set<string>()
  for (const name of databases) {
    const path = await realpath(pathOf(worktree, name))
    if (openFiles === undefined || openFiles.has(path) || isShared(path)) found.add(name)
  }
  return new Set(names.filter((name) => found.has(databaseOf(name))))
}

function isDatabase(path: string | Buffer) {
  try {
    if (!lstatSync(path).isFile()) return false
    const file = openSync(path, "r")
    const start = Buffer.alloc(16)
    readSync(file, start)
    closeSync(file)
    return start.toString("latin1") === "SQLite format 3\0"
  } catch {
    return false
  }
}

/** Whether others may write to it: nobody sees what their programs have open. Many systems give each user a group. */
function isShared(path: string) {
  const { mode, uid, gid } = lstatSync(path)
  return (mode & 0o002) !== 0 || ((mode & 0o020) !== 0 && uid !== gid)
}

/** Returns the files that the user's programs have open, or undefined where the system doesn't tell. */
async function listOpenFiles() {
  const processes = await readdir("/proc").catch(() => [])
  const ids = processes.filter((name) => /^\d+$/.test(name))
  if (ids.length === 0) return undefined
  const files = new Set<string>()
  for (const id of ids) {
    for (const number of await readdir(`/proc/${id}/fd`).catch(() => [])) {
      try {
        files.add(readlinkSync(`/proc/${id}/fd/${number}`))
      } catch {}
    }
  }
  return files
}
