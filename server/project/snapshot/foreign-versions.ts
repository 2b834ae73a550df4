// Finds what others than the agent have written, or may have written, into the files of patches. Reverting the patches
// would lose it.

import { Effect } from "effect"
import { isBuildOutput } from "#common/build-output.ts"
import type { Change } from "#server/project/git/diff.ts"
import type { Git } from "#server/project/git/git.ts"
import type { Patch } from "#server/project/snapshot/patch.ts"
import { namesIn, type Plan } from "#server/project/snapshot/plan.ts"
import type { Capture, Store } from "#server/project/snapshot/store.ts"

interface Revert {
  readonly patches: readonly Patch[]
  readonly plan: Plan
  /** A normal snapshot of the current state. `present` also contains files that are too large or ignored by now. */
  readonly usual: Capture
  /**
   * Whether the snapshots after the patches contain all their files. Those taken after a step lack large and ignored
   * files.
   */
  readonly isWhole: boolean
}

/** What a file has contained. */
export interface ForeignVersion {
  readonly path: string
  /** Git's id of the content. */
  readonly id: string
  readonly size: number
  /** "anybody": it came about while a command ran. */
  readonly author: "others" | "anybody"
}

/**
 * Follows the files from patch to patch, and notes who has written the version that each step replaces. Returns the
 * foreign versions that are neither in the project after the revert nor empty.
 */
export const findForeignVersions = Effect.fnUntraced(function* (
  storage: Git["Service"]["storage"],
  store: Store,
  present: Capture,
  { patches, plan, usual, isWhole }: Revert
) {
  const { repository } = store
  const changedNames = new Set(plan.changes.map(({ path }) => path))
  /** Who has written the current versions of the patched files. */
  const authors = new Map<string, ForeignVersion["author"] | "agent">()
  const replaced = new Map<string, Omit<ForeignVersion, "size">>()

  const changesBetween = (from: string, to: string) => {
    const changes = from === to ? Effect.succeed([]) : storage.changes({ repository, from, to })
    // If a snapshot can't be read, others may have changed all files.
    return Effect.map(
      Effect.orElseSucceed(changes, (): readonly Change[] => plan.changes),
      (all) => all.filter(({ before, after }) => before.id !== after.id)
    )
  }
  const noteReplaced = ({ path, before: { mode, id } }: Change) => {
    const author = authors.get(path)
    const key = `${id}:${path}`
    if (author === undefined || author === "agent" || !mode.startsWith("100")) return
    if (replaced.get(key)?.author !== "others") replaced.set(key, { path, id, author })
  }
  const noteEdits = (changes: readonly Change[]) => {
    for (const { path } of changes) {
      const isBuildFile = isBuildOutput(path, (other) => changedNames.has(other))
      if (authors.has(path)) authors.set(path, isBuildFile ? "anybody" : "others")
    }
  }

  let last: string | undefined
  for (const [index, { hash, after, files, own = [] }] of patches.entries()) {
    noteEdits(yield* changesBetween(last ?? hash, hash))
    last = after ?? patches[index + 1]?.hash ?? present.hash
    const patchedNames = new Set(namesIn(store, files))
    const ownNames = new Set(namesIn(store, own))
    for (const name of patchedNames) if (!authors.has(name)) authors.set(name, "agent")
    const changes = Map.groupBy(yield* changesBetween(hash, last), ({ path }) => patchedNames.has(path))
    noteEdits(changes.get(false) ?? [])
    for (const change of changes.get(true) ?? []) {
      noteReplaced(change)
      authors.set(change.path, ownNames.has(change.path) ? "agent" : "anybody")
    }
  }
  const later = yield* changesBetween(last ?? present.hash, present.hash)
  if (isWhole) noteEdits(later)
  else {
    noteEdits(later.filter(({ status }) => status === "modified"))
    // Detects files that the patches have deleted and somebody has created again.
    const usualChanges = yield* changesBetween(last ?? usual.hash, usual.hash)
    noteEdits(usualChanges.filter(({ status }) => status === "added"))
    // The file may also have become too large for that snapshot, and not through one of the patches.
    const largeNames = new Set(patches.flatMap(({ large = [] }) => namesIn(store, large)))
    noteEdits(plan.changes.filter(({ path }) => usual.large.has(path) && !largeNames.has(path)))
  }
  for (const change of plan.changes) if (change.before.id !== change.after.id) noteReplaced(change)

  // A file that was only renamed gets its old name back.
  const restoredIds = new Set(plan.changes.map(({ after }) => after.id))
  const versions = [...replaced.values()].filter(({ id }) => !restoredIds.has(id))
  const presentName = (path: string) => `${present.hash}:${path}`
  const found = yield* storage.findBlobs(
    repository,
    versions.flatMap(({ path, id }) => [id, presentName(path)])
  )
  return versions.flatMap((version): ForeignVersion | [] => {
    const { path, id } = version
    const size = found.get(id)?.size ?? 0
    // The revert leaves a file that already has the wanted content.
    const staysThere = !changedNames.has(path) && found.get(presentName(path))?.id === id
    return size === 0 || staysThere ? [] : { ...version, size }
  })
})
