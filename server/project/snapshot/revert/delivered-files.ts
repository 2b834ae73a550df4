// Files that seem to have come from another computer while a command ran. A revert leaves them, since a synchroniser would also
// take them away from the colleague who has written them. The command may have unpacked them, so the user can take them out.

import { randomUUID } from "node:crypto"
import { join, relative } from "node:path"
import { Effect } from "effect"
import type { Git } from "#server/project/git/git.ts"
import type { Patch } from "#server/project/snapshot/capture/patch.ts"
import type { Capture, Store } from "#server/project/snapshot/capture/store.ts"
import type { SetBackVersion } from "#server/project/snapshot/revert/apply.ts"
import { asideFolderOf, makeVersionKeeper } from "#server/project/snapshot/revert/keep-version.ts"
import { namesIn, type Plan, targetsOf } from "#server/project/snapshot/revert/plan.ts"

type Storage = Git["Service"]["storage"]

interface DeliveredFile {
  readonly file: string
  /** Its name in snapshots. */
  readonly path: string
  /** Git's id of its content. */
  readonly id: string
  /** That of its content before. Undefined for a new file. */
  readonly earlierID: string | undefined
}

export const findDeliveredFiles = Effect.fnUntraced(function* (
  storage: Storage,
  store: Store,
  present: Capture,
  { patches, plan }: { readonly patches: readonly Patch[]; readonly plan: Plan }
) {
  const { repository } = store
  const delivered = patches.flatMap(({ delivered = [] }) => delivered)
  if (delivered.length === 0) return []
  const changedNames = new Set(plan.changes.map(({ path }) => path))
  const names = [...new Set(namesIn(store, delivered))].filter((name) => !changedNames.has(name))
  const targets = targetsOf(store, patches)
  const presentObjectOf = (name: string) => `${present.hash}:${name}`
  const earlierObjectOf = (name: string) => `${targets.get(name)}:${name}`
  const earlierObjects = names.filter((name) => targets.has(name)).map(earlierObjectOf)
  const found = yield* storage.findBlobs(repository, [...names.map(presentObjectOf), ...earlierObjects])
  return names.flatMap((name): readonly DeliveredFile[] => {
    const id = found.get(presentObjectOf(name))?.id
    const earlierID = found.get(earlierObjectOf(name))?.id
    return id === undefined ? [] : [{ file: join(repository.worktree, name), path: name, id, earlierID }]
  })
})

/** What the files contain once the user has taken out what was delivered. New ones are gone then. */
export const earlierVersions = (files: readonly DeliveredFile[]) =>
  files.flatMap(({ path, earlierID }) =>
    earlierID === undefined ? [] : [{ path, after: { mode: "100644", id: earlierID } }]
  )

/** Lists the files as if the revert had set them back, and the user had exchanged them. */
export const offerToTakeOut = Effect.fnUntraced(function* (
  storage: Storage,
  { repository, directory }: Pick<Store, "repository" | "directory">,
  files: readonly DeliveredFile[]
) {
  const keeper = makeVersionKeeper(directory)
  const keepEarlier = Effect.fnUntraced(function* (file: string, id: string) {
    const content = (yield* storage.readBlobs(repository, [id])).get(id)
    if (content === undefined) return
    const nameVersion = yield* Effect.tryPromise(() => keeper.write(content, file, "anybody", true))
    yield* Effect.tryPromise(nameVersion)
  })
  for (const { file, earlierID } of files) {
    if (earlierID === undefined) continue
    yield* Effect.ignore(keepEarlier(file, earlierID), { log: "Warn", message: "an earlier version was not kept" })
  }
  const { lastVersions } = keeper.places()
  const aside = asideFolderOf(directory)
  // Nothing else may take the places of new files before the user moves them out.
  const newFolder = join(aside, randomUUID().slice(0, 8))
  const setBack = files.flatMap(({ file, id, earlierID }): readonly SetBackVersion[] => {
    const isNew = earlierID === undefined
    const version = isNew ? join(newFolder, relative(directory, file)) : lastVersions.get(file)
    if (version === undefined) return []
    const knownContents = isNew ? [id] : [id, earlierID]
    return [{ file, version, isExchanged: true, ...(isNew && { isNew }), knownContents }]
  })
  return { setBack, ...(setBack.length > 0 && { aside }) }
})
