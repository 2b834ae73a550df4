// Which files a revert deletes and writes. It touches only those of which both states can be read back.

import { join } from "node:path"
import { Effect } from "effect"
import { type Change } from "#server/project/git/diff.ts"
import { type Git } from "#server/project/git/git.ts"
import { scopeOf } from "#server/project/git/repository.ts"
import { type Patch } from "#server/project/snapshot/patch.ts"
import { type Store } from "#server/project/snapshot/store.ts"
import { contains } from "#server/runtime/path.ts"

/** A file that stays as it is. */
export interface Kept {
  readonly file: string
  /** "lost": its snapshot can't be read. "blocked": something else stands in its place. "failed": the disk refused. */
  readonly reason: "lost" | "blocked" | "failed"
  readonly detail?: string
}

export interface Plan {
  /** From the present state to the wanted one. */
  readonly changes: ReadonlyArray<Change & { readonly size: number }>
  /** Removed where they are empty afterwards. */
  readonly folders: ReadonlyArray<string>
  readonly lost: ReadonlyArray<Kept>
}

/** The snapshot that each file returns to: that of the first patch that lists it. */
export const targetsOf = (store: Store, patches: ReadonlyArray<Patch>) => {
  const targets = new Map<string, string>()
  for (const { hash, files } of patches) {
    for (const name of namesIn(store, files)) if (!targets.has(name)) targets.set(name, hash)
  }
  return targets
}

export const planRevert = Effect.fnUntraced(function* (
  storage: Git["Service"]["storage"],
  store: Store,
  present: string,
  patches: ReadonlyArray<Patch>
) {
  const { repository } = store
  const targets = targetsOf(store, patches)
  const lost: Array<Kept> = []
  const lose = (name: string) => lost.push({ file: join(repository.worktree, name), reason: "lost" })

  const changesTo = (hash: string) =>
    storage.changes({ repository, from: present, to: hash }).pipe(
      Effect.map((changes) => changes.filter(({ path }) => targets.get(path) === hash)),
      // A snapshot that can't be read says nothing about a file, least of all that it did not exist.
      Effect.catch(({ message }) => {
        for (const [name, target] of targets) if (target === hash) lose(name)
        return Effect.as(Effect.logWarning("snapshot not readable", { hash, error: message }), [])
      })
    )
  const wanted = (yield* Effect.forEach(new Set(targets.values()), changesTo, { concurrency: 4 })).flat()

  const sizes = yield* storage.blobSizes(repository, wanted.flatMap(blobsOf))
  const changes = wanted.flatMap((change) => {
    if (blobsOf(change).every((id) => sizes.has(id))) return [{ ...change, size: sizes.get(change.after.id) ?? 0 }]
    lose(change.path)
    return []
  })
  const folders = namesIn(
    store,
    patches.flatMap((patch) => patch.folders ?? [])
  )
  return { changes, folders, lost } satisfies Plan
})

const blobsOf = ({ status, before, after }: Change) =>
  status === "added" ? [after.id] : status === "deleted" ? [before.id] : [before.id, after.id]

/** Clients can change stored parts: nothing outside of the open folder is ever touched. */
const namesIn = ({ repository, directory }: Store, paths: ReadonlyArray<string>) =>
  paths
    .filter((path) => contains(directory, path))
    .map((path) => scopeOf(repository.worktree, path))
    .filter((name) => name !== "." && !name.split("/").includes(".git"))
