// Finds the folders that a command has moved into the project after an earlier one had prepared them elsewhere.

import { readdir } from "node:fs/promises"
import { pathOf, tryLstat } from "#server/project/git/name.ts"
import type { NewFolder } from "#server/project/snapshot/revert/plan.ts"
import { decodeName } from "#server/runtime/file/name-bytes.ts"

/** Returns the outermost ones. The files of a moved folder keep their times, so they are older than it is here. */
export async function findMovedFolders(worktree: string, folders: readonly NewFolder[]) {
  const found: string[] = []
  for (const { path, createdAfter } of folders.toSorted((one, other) => one.path.length - other.path.length)) {
    const isInFound = found.some((folder) => path === folder || path.startsWith(`${folder}/`))
    if (createdAfter === undefined || isInFound) continue
    if (await hasOlderFile(worktree, path, createdAfter)) found.push(path)
  }
  return found
}

async function hasOlderFile(worktree: string, folder: string, time: number): Promise<boolean> {
  const entries = await readdir(pathOf(worktree, folder), { withFileTypes: true, encoding: "buffer" }).catch(() => [])
  for (const entry of entries) {
    const name = `${folder}/${decodeName(entry.name)}`
    const isOlder = entry.isDirectory()
      ? await hasOlderFile(worktree, name, time)
      : ((await tryLstat(worktree, name))?.ctimeMs ?? time) < time
    if (isOlder) return true
  }
  return false
}
