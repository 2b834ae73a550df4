// What has happened between two captures, as far as it can be taken back.

import { lstat } from "node:fs/promises"
import { join } from "node:path"
import { Effect } from "effect"
import { type Change } from "#server/project/git/diff.ts"
import { pathOf } from "#server/project/git/name.ts"
import { mayHaveExisted } from "#server/project/snapshot/left-out.ts"
import { type Capture } from "#server/project/snapshot/store.ts"

export interface Patch {
  /** The snapshot before the changes. */
  readonly hash: string
  /** Absolute paths. One that the snapshot lacks did not exist. */
  readonly files: ReadonlyArray<string>
  /** Absolute paths of folders that did not exist. */
  readonly folders?: ReadonlyArray<string>
}

/** `changes` are those between the two trees, with their folders. */
export const patchBetween = Effect.fnUntraced(function* (
  worktree: string,
  before: Capture,
  after: Capture,
  changes: ReadonlyArray<Change>
): Effect.fn.Return<Patch> {
  const known = changes.filter(({ path, status }) => status !== "added" || !mayHaveExisted(before.leftOut, path))
  const files = known.filter((change) => !isFolder(change))
  const added = files.filter(({ status }) => status === "added").map(({ path }) => path)
  const moved = yield* Effect.promise(() => movedFromOutside(worktree, before, after, added))

  const oldFolders = new Set(changes.filter((change) => change.before.mode === folderMode).map(({ path }) => path))
  const folders = [...known.filter(isFolder).map(({ path }) => path), ...after.leftOut.folders].filter(
    (name) => !oldFolders.has(name) && !mayHaveExisted(before.leftOut, name)
  )
  return {
    hash: before.hash,
    files: files.filter(({ path }) => !moved.has(path)).map(({ path }) => join(worktree, path)),
    ...(folders.length > 0 && { folders: folders.map((name) => join(worktree, name)) })
  }
})

const folderMode = "040000"
const isFolder = ({ before, after }: Change) => before.mode === folderMode || after.mode === folderMode

/**
 * After `mv results.log results.txt` the new name is the only copy of a file that no snapshot holds. So when something
 * left out is gone, a new name with an old content is not ours to delete.
 */
const movedFromOutside = async (worktree: string, before: Capture, after: Capture, added: ReadonlyArray<string>) => {
  if (added.length === 0) return new Set<string>()
  const look = (name: string) => lstat(pathOf(worktree, name)).catch(() => undefined)
  const { files, unknown } = before.leftOut
  const doubtful = [...files, ...unknown].filter((name) => !mayHaveExisted(after.leftOut, name))
  if (!(await Promise.all(doubtful.map(look))).includes(undefined)) return new Set<string>()
  const found = await Promise.all(added.map(look))
  return new Set(added.filter((_, index) => (found[index]?.mtimeMs ?? Infinity) < before.time))
}
