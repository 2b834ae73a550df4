// Makes one file of each SQLite database and its journals, in the snapshots of a revert. The journal of one moment would
// destroy the database of another. And a program that closes a database moves its rows from the journal into the file, which
// must not look like an edit.

import { lstatSync } from "node:fs"
import { readFile, writeFile } from "node:fs/promises"
import { join } from "node:path"
import { Effect } from "effect"
import type { Change } from "#server/project/git/diff.ts"
import type { Git } from "#server/project/git/git.ts"
import { hasContent, totalSize } from "#server/project/git/objects.ts"
import type { Repository } from "#server/project/git/repository.ts"
import { scratchFolder, tryFileWork } from "#server/project/git/scratch-folder.ts"
import { hasRoom } from "#server/project/git/storage/budget.ts"
import type { Patch } from "#server/project/snapshot/capture/patch.ts"
import type { Store } from "#server/project/snapshot/capture/store.ts"
import { type Kept, namesIn } from "#server/project/snapshot/revert/plan.ts"
import {
  applyJournals,
  databaseOf,
  exists,
  hasJournal,
  isDatabase,
  isJournal,
  isWhole,
  journalsOf
} from "#server/project/snapshot/revert/sqlite-files.ts"
import { toPath } from "#server/runtime/file/name-bytes.ts"

type Storage = Git["Service"]["storage"]
type Blobs = ReadonlyMap<string, { readonly id: string; readonly size: number }>

/** SQLite keeps the server from all other work meanwhile: about a second for so much on a slow disk. */
const maxBytes = 256 * 1024 ** 2
const concurrency = 4

/**
 * Returns the patches with such snapshots. They no longer list journals, nor the databases that stay as they are: a program
 * is using them, or the snapshot lacks a part of them.
 */
export const joinJournals = Effect.fnUntraced(function* (storage: Storage, store: Store, patches: readonly Patch[]) {
  const { repository } = store
  const listed = patches.flatMap(({ files }) => namesIn(store, files))
  const names = new Set(listed.filter((name) => databaseOf(name) !== name).map(databaseOf))
  const databases = new Set<string>()
  const left = new Map<string, Kept["reason"] | "unchanged">()
  const changes = new Map<string, Pick<Change, "path" | "after">[]>()
  for (const path of names) {
    const found = yield* joinDatabase(storage, store, patches, path)
    if (found === undefined) continue
    const file = join(repository.worktree, path)
    databases.add(file)
    if (typeof found === "string") left.set(file, found)
    else for (const [tree, after] of found) changes.set(tree, [...(changes.get(tree) ?? []), { path, after }])
  }
  if (databases.size === 0) return { patches, kept: [] }

  const changeTree = ([tree, files]: readonly [string, readonly Pick<Change, "path" | "after">[]]) =>
    Effect.map(storage.changedTree(repository, tree, files), (changed) => [tree, changed] as const)
  const trees = new Map(yield* Effect.forEach(changes, changeTree, { concurrency }))
  const withoutJournals = (files: readonly string[]) => {
    const joined = files.map((file) => (databases.has(databaseOf(file)) ? databaseOf(file) : file))
    return [...new Set(joined)].filter((file) => !left.has(file))
  }
  const namedAnyway = new Set(patches.flatMap(({ beyond = [] }) => beyond))
  return {
    patches: patches.map(({ hash, after, files, own, large, ...patch }): Patch => ({
      ...patch,
      hash: trees.get(hash) ?? hash,
      files: withoutJournals(files),
      ...(after !== undefined && { after: trees.get(after) ?? after }),
      ...(own !== undefined && { own: withoutJournals(own) }),
      ...(large !== undefined && { large: withoutJournals(large) })
    })),
    kept: Array.from(left).flatMap(([file, reason]): readonly Kept[] =>
      reason === "unchanged" || namedAnyway.has(file) ? [] : [{ file, reason }]
    )
  }
})

/**
 * Returns the whole database for each snapshot that contains a journal of it, or why it stays as it is. Returns undefined
 * for other files. SQLite works on copies. It only opens the user's own file if the journals of the last patch still lie
 * beside it and nothing has changed since: nobody sees whether another computer is using it.
 */
const joinDatabase = Effect.fnUntraced(function* (
  storage: Storage,
  store: Store,
  patches: readonly Patch[],
  name: string
) {
  const { repository } = store
  const fileOf = (part: string) => join(repository.worktree, part)
  const file = fileOf(name)
  const isPart = (other: string) => databaseOf(other) === name
  const listing = patches.filter(({ files }) => namesIn(store, files).some(isPart))
  const first = listing[0]!
  const lastTree = listing.at(-1)!.after
  // All its parts return from the same snapshot.
  if (!exists(file) && listing.length === 1) return undefined

  const parts = [name, ...journalsOf(name)]
  const trees = [...new Set(patches.flatMap(({ hash, after = hash }) => [hash, after]))]
  const stored = yield* storage.findBlobs(
    repository,
    trees.flatMap((tree) => parts.map((part) => `${tree}:${part}`))
  )
  const partsIn = (tree: string): Blobs =>
    new Map(parts.flatMap((part) => (stored.has(`${tree}:${part}`) ? [[part, stored.get(`${tree}:${part}`)!]] : [])))
  const isNew = !partsIn(first.hash).has(name)
  if (!isDatabase(file)) {
    // It was deleted, or is encrypted. Or a command was killed when it created it, or a text has such a name.
    const journal = [...stored].find(([object, { size }]) => size > 0 && !object.endsWith(`:${name}`))
    const contents = yield* storage.readBlobs(repository, journal === undefined ? [] : [journal[1].id])
    if (isNew || ![...contents.values()].some(isJournal)) return undefined
  }
  // An earlier version of the program has recorded the patch.
  if (lastTree === undefined) return "lost"
  // A program has only read it.
  if (idsOf(partsIn(first.hash)) === idsOf(partsIn(lastTree))) return "unchanged"
  if (journalsOf(file).some(exists)) {
    const hasChanged = async (part: string) => {
      const blob = partsIn(lastTree).get(part)
      return blob === undefined ? exists(fileOf(part)) : !(await hasContent(fileOf(part), blob.id))
    }
    // To read the database itself takes longest.
    const haveChanged = yield* Effect.promise(async () => {
      for (const part of parts.toReversed()) if (await hasChanged(part)) return true
      return false
    })
    if (haveChanged ? hasJournal(file) : !applyJournals(file)) return "open"
  }
  // Git may ignore the database, but not its journal.
  const isUnknown = isNew && !namesIn(store, first.files).includes(name)
  if (isUnknown || patches.some(({ large = [] }) => namesIn(store, large).some(isPart))) return "large"

  const missing = "0".repeat(lastTree.length)
  const joined = new Map<string, string | undefined>()
  const joinIn = Effect.fnUntraced(function* (tree: string) {
    const blobs = partsIn(tree)
    if (!blobs.has(name) || blobs.size === 1) return blobs.get(name)?.id ?? missing
    const ids = idsOf(blobs)
    if (!joined.has(ids)) joined.set(ids, yield* joinParts(storage, repository, name, blobs))
    return joined.get(ids)
  })
  const earliest = yield* joinIn(first.hash)
  if (earliest === undefined) return "large"
  const latest = (yield* joinIn(lastTree)) ?? earliest
  // Then it stays as it is, and the versions between these two don't matter. Each may take a second.
  const isEdited = exists(file) && !(yield* Effect.promise(() => hasContent(file, latest)))
  const mode = modeOf(file)
  const databases = new Map<string, Change["after"]>()
  for (const tree of trees) {
    const id = tree === first.hash ? earliest : isEdited ? latest : ((yield* joinIn(tree)) ?? latest)
    if (id !== (partsIn(tree).get(name)?.id ?? missing))
      databases.set(tree, { mode: id === missing ? "000000" : mode, id })
  }
  return databases
})

const idsOf = (blobs: Blobs) => Array.from(blobs, ([part, { id }]) => `${id} ${part}`).join("\n")

/** Stores what a database contained. Returns undefined if that is unknown, as a program was changing it at that moment. */
const joinParts = Effect.fnUntraced(
  function* (storage: Storage, repository: Repository, name: string, blobs: Blobs) {
    const bytes = totalSize(blobs)
    if (bytes > maxBytes || !(yield* Effect.promise(() => hasRoom(bytes)))) return undefined
    const copy = join(yield* scratchFolder, "database")
    const contents = yield* storage.readBlobs(
      repository,
      Array.from(blobs.values(), ({ id }) => id)
    )
    const content = yield* tryFileWork(async () => {
      for (const [part, { id }] of blobs) await writeFile(copy + part.slice(name.length), contents.get(id)!)
      return applyJournals(copy) && isWhole(copy) ? readFile(copy) : undefined
    })
    return content && (yield* storage.writeBlob(repository, content))
  },
  Effect.scoped,
  // The disk with the temporary files may be full.
  Effect.catch(({ message }) =>
    Effect.as(Effect.logWarning("a database could not be read from a snapshot", { error: message }), undefined)
  )
)

/** The mode that the next snapshot gives to the file. Some disks call every file executable. */
const modeOf = (file: string) =>
  ((lstatSync(toPath(file), { throwIfNoEntry: false })?.mode ?? 0) & 0o100) === 0 ? "100644" : "100755"
