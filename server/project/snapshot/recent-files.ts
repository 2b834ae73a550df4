// A snapshot takes up to half a second, and the user may save her text meanwhile. So the files that changed last are read
// as soon as a tool has ended: what is saved after that isn't among the tool's changes.

import { lstatSync, readFileSync } from "node:fs"
import { Effect } from "effect"
import type { Change } from "#server/project/git/diff.ts"
import type { Git } from "#server/project/git/git.ts"
import { pathOf, tryLstat } from "#server/project/git/name.ts"
import { blobIDOfChunks } from "#server/project/git/objects.ts"
import type { Repository } from "#server/project/git/repository.ts"
import { largeFileBytes } from "#server/project/git/storage/refresh.ts"

interface ReadFile {
  readonly changedMs: number
  readonly content: Buffer
}

/** A text that somebody is writing is among the last files that were stored. */
const maxFiles = 30
/** Network drives may be slow, and the server does nothing else meanwhile. */
const budgetMs = 20
/** Two changes in this time belong to one save, and only the second one has completed the file. */
const savingMs = 20

/** Adds the changed files of a snapshot to those of earlier ones. Only a command changes more files at once. */
export const addRecent = (recent: readonly string[], changed: readonly string[]) =>
  changed.length > maxFiles ? recent : [...new Set([...changed, ...recent])].slice(0, maxFiles)

/** Reads the small files among these. Synchronous calls are several times faster here. */
export function readFiles(worktree: string, names: readonly string[]) {
  const files = new Map<string, ReadFile>()
  const deadline = performance.now() + budgetMs
  for (const name of names) {
    if (performance.now() > deadline) break
    try {
      const path = pathOf(worktree, name)
      const found = lstatSync(path)
      if (!found.isFile() || found.size > largeFileBytes) continue
      const content = readFileSync(path)
      if (lstatSync(path).ctimeMs === found.ctimeMs) files.set(name, { content, changedMs: found.ctimeMs })
    } catch {
      // The file is gone, or can't be read.
    }
  }
  return files
}

/** Returns a tree, and its changes since another one, as if these files still had the content that was read. */
export const withoutLaterSaves = Effect.fnUntraced(function* (
  storage: Git["Service"]["storage"],
  repository: Repository,
  tree: string,
  changes: readonly Change[],
  files: ReadonlyMap<string, ReadFile>
) {
  const replaced = new Map<string, Change>()
  for (const change of changes) {
    const { path, before, after } = change
    const file = files.get(path)
    if (file === undefined || !after.mode.startsWith("100")) continue
    const { content, changedMs } = file
    const id = yield* Effect.promise(() => blobIDOfChunks(content.length, [content], after.id.length))
    if (id === after.id) continue
    const found = yield* Effect.promise(() => tryLstat(repository.worktree, path))
    if (found !== undefined && found.ctimeMs - changedMs < savingMs) continue
    if (id !== before.id) yield* storage.writeBlob(repository, content)
    replaced.set(path, { ...change, after: { ...after, id } })
  }
  if (replaced.size === 0) return { tree, changes }
  return {
    tree: yield* storage.changedTree(repository, tree, [...replaced.values()]),
    changes: changes
      .map((change) => replaced.get(change.path) ?? change)
      .filter(({ before, after }) => before.id !== after.id || before.mode !== after.mode)
  }
})
