// Decides which files a revert deletes and writes. It changes only files whose old and current states can both be read.

import { dirname, join } from "node:path"
import { Effect } from "effect"
import type { KeptReason } from "#common/phrases/revert-warning.ts"
import type { Change } from "#server/project/git/diff.ts"
import type { Git } from "#server/project/git/git.ts"
import { scopeOf } from "#server/project/git/repository.ts"
import { type Modes, usualMode } from "#server/project/snapshot/capture/modes.ts"
import type { Patch } from "#server/project/snapshot/capture/patch.ts"
import type { Capture, Store } from "#server/project/snapshot/capture/store.ts"
import { isGitFolder } from "#server/project/snapshot/capture/unsaved.ts"
import { contains } from "#server/runtime/file/path.ts"

/** A file that the revert leaves unchanged. */
export interface Kept {
  readonly file: string
  /**
   * "lost": its snapshot can't be read. "large" and "beyond": it was in no snapshot. "history": the commits of this folder
   * were in none. "blocked": something else has its name. "moved": a command has moved it here.
   * "open": a program may be using it. "inUse": Windows says that one does. "failed": writing it failed.
   */
  readonly reason: KeptReason
  readonly detail?: string
}

export interface PlannedChange extends Change {
  readonly size: number
  /** The file keeps what others have written, in place of its earlier content. */
  readonly isMerged?: boolean
}

export interface NewFolder {
  readonly path: string
  /** It was created after this time, which conversations of earlier versions don't tell. */
  readonly createdAfter: number | undefined
}

export interface Plan {
  /** Changes from the current state to the wanted one. */
  readonly changes: readonly PlannedChange[]
  readonly modes: Modes
  /** Files whose permissions alone change. */
  readonly chmods: readonly string[]
  /** Folders to delete if they are empty afterwards. */
  readonly folders: readonly NewFolder[]
  readonly kept: readonly Kept[]
}

/** Maps each file to the snapshot that it returns to: that of the first patch that lists it. */
export function targetsOf(store: Store, patches: readonly Patch[]) {
  const targets = new Map<string, string>()
  for (const { hash, files } of patches) {
    for (const name of namesIn(store, files)) if (!targets.has(name)) targets.set(name, hash)
  }
  return targets
}

export const planRevert = Effect.fnUntraced(function* (
  storage: Git["Service"]["storage"],
  store: Store,
  present: Capture,
  patches: readonly Patch[]
) {
  const { repository } = store
  const targets = targetsOf(store, patches)
  const lost = new Set<string>()

  const changesTo = (hash: string) =>
    storage.changes({ repository, from: present.hash, to: hash }).pipe(
      Effect.map((changes) => changes.filter(({ path }) => targets.get(path) === hash)),
      // An unreadable snapshot must not count as proof that a file did not exist.
      Effect.catch(({ message }) => {
        for (const [name, target] of targets) if (target === hash) lost.add(name)
        return Effect.as(Effect.logWarning("snapshot not readable", { hash, error: message }), [])
      })
    )
  const wanted = (yield* Effect.forEach(new Set(targets.values()), changesTo, { concurrency: 4 }))
    .flat()
    .filter(({ path }) => !present.large.has(path))

  const blobs = yield* storage.findBlobs(repository, wanted.flatMap(blobsOf))
  const changes = wanted.flatMap((change) => {
    if (blobsOf(change).every((id) => blobs.has(id)))
      return [{ ...change, size: blobs.get(change.after.id)?.size ?? 0 }]
    lost.add(change.path)
    return []
  })
  const folders = patches.flatMap(({ folders = [], time }) =>
    namesIn(store, folders).map((path): NewFolder => ({ path, createdAfter: time?.start }))
  )
  const modes = new Map(patches.toReversed().flatMap((patch) => Object.entries(patch.modes ?? {})))
  // Without room for its present version, a file is left as it is.
  const withoutRoom = [...targets.keys()].filter((name) => present.large.has(name))
  const handledNames = new Set([...lost, ...withoutRoom, ...changes.map(({ path }) => path)])
  const chmods = [...targets.keys()].filter(
    (name) => !handledNames.has(name) && modes.has(name) && modes.get(name) !== (present.modes.get(name) ?? usualMode)
  )
  // If the conversation was moved here from another folder, its snapshots are still there.
  const outsideFiles = new Set(patches.flatMap(({ files }) => files.filter((file) => !contains(store.directory, file))))
  // A growing file comes back if a later step has deleted it, with all that was added before.
  const returning = new Set(
    changes.filter(({ status }) => status === "added").map(({ path }) => join(repository.worktree, path))
  )
  const kept = [
    ...Array.from(outsideFiles, (file): Kept => ({ file, reason: "lost" })),
    ...Array.from(lost, (name): Kept => ({ file: join(repository.worktree, name), reason: "lost" })),
    ...withoutRoom.map((name): Kept => ({ file: join(repository.worktree, name), reason: "large" })),
    ...findUnrecorded(patches, "large").filter(({ file }) => !returning.has(file)),
    ...findUnrecorded(patches, "beyond"),
    ...findUnrecorded(patches, "delivered")
  ]
  return { changes, modes, chmods, folders, kept } satisfies Plan
})

/**
 * Returns files that no snapshot contains, or none that tells what the agent has written. One that an earlier patch contains
 * can be restored, whatever became of it since.
 */
function findUnrecorded(patches: readonly Patch[], list: "large" | "beyond" | "delivered") {
  const reason = list === "delivered" ? "moved" : list
  const recordedFiles = new Set<string>()
  const found = new Set<string>()
  for (const patch of patches) {
    for (const file of [...patch.files, ...(patch.folders ?? []).map((folder) => join(folder, ".git"))])
      recordedFiles.add(file)
    for (const file of patch[list] ?? []) if (!recordedFiles.has(file)) found.add(file)
  }
  return Array.from(found, (file): Kept =>
    isGitFolder(file) ? { file: dirname(file), reason: "history" } : { file, reason }
  )
}

const blobsOf = ({ status, before, after }: Change) =>
  status === "added" ? [after.id] : status === "deleted" ? [before.id] : [before.id, after.id]

/**
 * Converts paths to names relative to the working tree. Clients can change stored patches, so paths outside of the open
 * folder are dropped.
 */
export const namesIn = ({ repository, directory }: Store, paths: readonly string[]) =>
  paths
    .filter((path) => contains(directory, path))
    .map((path) => scopeOf(repository.worktree, path))
    .filter((name) => name !== "." && !name.split("/").includes(".git"))
