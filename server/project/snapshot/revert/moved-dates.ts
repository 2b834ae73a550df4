// Finds the dates of files that were only moved or renamed: snapshots don't contain them.

import { basename } from "node:path"
import type { Change } from "#server/project/git/diff.ts"
import { forEachLstat } from "#server/project/git/name.ts"

/**
 * Call this before any file is changed. The result tells when a file was last changed that the revert puts back, if another
 * one has its content now.
 */
export async function findMovedDates(worktree: string, changes: readonly Change[]) {
  const wantedIds = new Set(changes.map(({ after }) => after.id))
  const sources = new Map(
    changes.filter(({ before }) => wantedIds.has(before.id)).map((change) => [change.path, change])
  )
  const dates = new Map<string, Date>()
  await forEachLstat(worktree, sources.keys(), (path, found) => {
    const { before, after } = sources.get(path)!
    if (!found?.isFile()) return
    // Names tell files with the same content apart.
    dates.set(nameKeyOf(before.id, path), found.mtime)
    // Otherwise, only its permissions have changed.
    if (before.id !== after.id) dates.set(before.id, found.mtime)
  })
  return ({ path, after: { id } }: Change) => dates.get(nameKeyOf(id, path)) ?? dates.get(id)
}

const nameKeyOf = (id: string, path: string) => `${id}:${basename(path)}`
