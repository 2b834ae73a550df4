// Corrects two snapshots by what was read between them. What the user has saved before or after a tool worked isn't among
// its changes then.

import { Effect } from "effect"
import type { Change, ChangeStatus } from "#server/project/git/diff.ts"
import type { Git } from "#server/project/git/git.ts"
import { tryLstat } from "#server/project/git/name.ts"
import { blobID } from "#server/project/git/objects.ts"
import type { Repository } from "#server/project/git/repository.ts"
import { type ReadFile, type RecentFiles, savingMs } from "#server/project/snapshot/capture/recent-files.ts"
import { clockStepMs } from "#server/runtime/file/file-util.ts"

/** What a snapshot may lack because it was saved while that was being taken, in a form for JSON. */
export type SavedMeanwhile = readonly {
  readonly name: string
  readonly changedMs: number
  readonly content: string
  /** Missing in notes of earlier versions. */
  readonly mode?: string
}[]

export const savedSince = (files: RecentFiles, time: number): SavedMeanwhile =>
  [...files]
    .filter(([, { changedMs }]) => changedMs > time - clockStepMs)
    .map(([name, { changedMs, content, mode }]) => ({ name, changedMs, mode, content: content.toString("base64") }))

export const recentFilesOf = (saved: SavedMeanwhile): RecentFiles =>
  new Map(
    saved.map(({ name, changedMs, content, mode = "100644" }) => [
      name,
      { changedMs, mode, content: Buffer.from(content, "base64") }
    ])
  )

interface Comparison {
  readonly repository: Repository
  readonly from: string
  readonly to: string
  /** What was read after the first snapshot, and before the second one. */
  readonly start: RecentFiles
  readonly end: RecentFiles
}

const missingMode = "000000"

/** Lists the changes between two trees, as if each file had the content that was read at the start and at the end. */
export const changesBetweenReads = Effect.fnUntraced(function* (
  storage: Git["Service"]["storage"],
  { repository, from, to, start, end }: Comparison
) {
  const listed = from === to ? [] : yield* storage.changes({ repository, from, to }, { folders: true })

  /** Finds what the user has saved in between, although the second snapshot is again as the first one. */
  const findUnlisted = Effect.gen(function* () {
    const listedNames = new Set(listed.map(({ path }) => path))
    const candidates = yield* Effect.filter([...start], ([name, { changedMs }]) =>
      listedNames.has(name)
        ? Effect.succeed(false)
        : Effect.promise(async () => (await tryLstat(repository.worktree, name))?.ctimeMs !== changedMs)
    )
    if (candidates.length === 0) return []
    const objectOf = (name: string) => `${from}:${name}`
    const blobs = yield* storage.findBlobs(
      repository,
      candidates.map(([name]) => objectOf(name))
    )
    return candidates.map(([path, { mode }]): Change => {
      const id = blobs.get(objectOf(path))?.id
      const entry = id === undefined ? { mode: missingMode, id: from.replaceAll(/./g, "0") } : { mode, id }
      return { path, status: "modified", before: entry, after: entry }
    })
  })

  const entryOf = Effect.fnUntraced(function* (entry: Change["after"], file: ReadFile | undefined) {
    const isFile = entry.mode.startsWith("100")
    if (file === undefined || !(isFile || entry.mode === missingMode)) return entry
    const id = blobID(file.content, from)
    if (id !== entry.id) yield* storage.writeBlob(repository, file.content)
    return { mode: isFile ? entry.mode : file.mode, id }
  })
  const correct = Effect.fnUntraced(function* (change: Change) {
    const last = end.get(change.path)
    const found = last && (yield* Effect.promise(() => tryLstat(repository.worktree, change.path)))
    const wasBeingSaved = found !== undefined && isSameSave(last!.changedMs, found.ctimeMs)
    const before = yield* entryOf(change.before, start.get(change.path))
    const after = yield* entryOf(change.after, wasBeingSaved ? undefined : last)
    return { ...change, status: statusOf(before, after), before, after }
  })

  const changes = [...listed, ...(yield* findUnlisted)]
  const corrected = yield* Effect.forEach(changes, correct)
  const treeWith = (tree: string, side: "before" | "after") => {
    const files = corrected
      .filter((change, index) => change[side].id !== changes[index]![side].id)
      .map((change) => ({ path: change.path, after: change[side] }))
    return files.length === 0 ? Effect.succeed(tree) : storage.changedTree(repository, tree, files)
  }
  return {
    from: yield* treeWith(from, "before"),
    to: yield* treeWith(to, "after"),
    changes: corrected.filter(({ before, after }) => before.id !== after.id || before.mode !== after.mode)
  }
})

const isSameSave = (firstMs: number, nextMs: number) => nextMs > firstMs && nextMs < firstMs + savingMs

const statusOf = (before: Change["before"], after: Change["after"]): ChangeStatus =>
  before.mode === missingMode ? "added" : after.mode === missingMode ? "deleted" : "modified"
