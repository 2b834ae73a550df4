// Finds the files that a program has open and would no longer write to if they were replaced. A SQLite database would also
// lose what is only in its journal.

import { closeSync, existsSync, lstatSync, openSync, readlinkSync, readSync } from "node:fs"
import { readdir, realpath } from "node:fs/promises"
import { basename, dirname, join } from "node:path"
import { pathOf } from "#server/project/git/name.ts"

const journal = /-(wal|shm|journal)$/

/** Returns the databases that a program may have open, with their journals, and the other files that it writes to. */
export async function findOpenFiles(worktree: string, names: readonly string[]) {
  // Windows itself refuses to replace an open file.
  if (names.length === 0 || process.platform === "win32")
    return { databases: new Set<string>(), others: new Set<string>() }
  const folder = await realpath(worktree)
  const openFiles = await listOpenFiles(folder)
  const isOpen = (path: string) => openFiles === undefined || openFiles.has(path) || isShared(path)
  const databaseOf = (name: string) => name.replace(journal, "")
  const found = [...new Set(names.map(databaseOf))].filter(
    (name) => isDatabase(pathOf(folder, name)) && isOpen(join(folder, name))
  )
  const databases = new Set(names.filter((name) => found.includes(databaseOf(name))))
  const isWritten = (path: string) => openFiles?.get(path) === true && !isOpenDocument(path)
  const others = new Set(names.filter((name) => !databases.has(name) && isWritten(join(folder, name))))
  return { databases, others }
}

/** Whether a program has this database open, as far as the system tells. */
export async function isOpenDatabase(file: string | Buffer) {
  if (!isDatabase(file)) return false
  const path = await realpath(file)
  return (await listOpenFiles(dirname(path)))?.has(path) === true
}

/** LibreOffice keeps its documents open, but writes to them only when the user saves, and notices that they have changed. */
const isOpenDocument = (path: string) => existsSync(join(dirname(path), `.~lock.${basename(path)}#`))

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

/** Returns what programs have open in a folder, and whether for writing, or undefined where the system doesn't tell. */
async function listOpenFiles(folder: string) {
  const processes = await readdir("/proc").catch(() => [])
  const ids = processes.filter((name) => /^\d+$/.test(name))
  if (ids.length === 0) return undefined
  const files = new Map<string, boolean>()
  for (const id of ids) {
    for (const number of await readdir(`/proc/${id}/fd`).catch(() => [])) {
      const link = `/proc/${id}/fd/${number}`
      try {
        const path = readlinkSync(link)
        if (!path.startsWith(folder)) continue
        const isWritable = (lstatSync(link).mode & 0o200) !== 0
        files.set(path, isWritable || files.get(path) === true)
      } catch {}
    }
  }
  return files
}
