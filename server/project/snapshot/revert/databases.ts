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
/** What a snapshot contains of a database, by the endings in `parts`. */
type Blobs = ReadonlyMap<string, { readonly id: string; readonly size: number }>

/** How the names of a database and its journals end. */
const parts = ["", ...journalsOf("")]

/** SQLite keeps the server from all other work meanwhile: about a second for so much on a slow disk. */
const maxBytes = 256 * 1024 ** 2
const concurrency = 4

/**
 * Returns the patches with such snapshots. They no longer list journals, nor the databases that stay as they are: a program
 * is using them, or the snapshot lacks a part of them.
 */
export const joinJournals = Effect.fnUntraced(function* (storage: Storage, store: Store, patches: readonly Patch[]) {
  const { repository } = store
  const listed = patches.flatMap(({ files, large = [] }) => namesIn(store, [...files, ...large]))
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
 * for other files.
 */
const joinDatabase = Effect.fnUntraced(function* (
  storage: Storage,
  store: Store,
  patches: readonly Patch[],
  name: string
) {
  const { repository } = store
  const file = join(repository.worktree, name)
  const isListed = (files: readonly string[] = []) => namesIn(store, files).some((part) => databaseOf(part) === name)
  const listing = patches.filter(({ files }) => isListed(files))
  // A program has only added to the journal, so that the snapshots have left it out as a growing file.
  if (listing.length === 0 && !isDatabase(file)) return undefined
  if (listing.length === 0) return hasJournal(file) ? "open" : "large"
  const first = listing[0]!
  const lastTree = listing.at(-1)!.after
  // All its parts return from the same snapshot.
  if (!exists(file) && listing.length === 1) return undefined

  const trees = [...new Set(patches.flatMap(({ hash, after = hash }) => [hash, after]))]
  const partsIn = yield* findParts(storage, repository, name, trees)
  const isNew = !partsIn(first.hash).has("")
  if (!isDatabase(file)) {
    // It was deleted, or is encrypted. Or a command was killed when it created it, or a text has such a name.
    const journals = trees.flatMap((tree) => [...partsIn(tree)].filter(([part, { size }]) => part !== "" && size > 0))
    const contents = yield* storage.readBlobs(
      repository,
      journals.slice(0, 1).map(([, { id }]) => id)
    )
    if (isNew || ![...contents.values()].some(isJournal)) return undefined
  }
  // An earlier version of the program has recorded the patch.
  if (lastTree === undefined) return "lost"
  // A program has only read it.
  if (idsOf(partsIn(first.hash)) === idsOf(partsIn(lastTree))) return "unchanged"
  if (!(yield* Effect.promise(() => applyLeftJournals(file, partsIn(lastTree))))) return "open"
  // Git may ignore the database, but not its journal.
  const isUnknown = isNew && !namesIn(store, first.files).includes(name)
  if (isUnknown || patches.some(({ large }) => isListed(large))) return "large"
  const snapshots = { trees, partsIn, first: first.hash, last: lastTree }
  return (yield* joinInSnapshots(storage, repository, file, snapshots)) ?? "large"
})

/** Returns a function that tells what a snapshot contains of the database. */
const findParts = Effect.fnUntraced(function* (
  storage: Storage,
  repository: Repository,
  name: string,
  trees: readonly string[]
) {
  const objectOf = (tree: string, part: string) => `${tree}:${name}${part}`
  const stored = yield* storage.findBlobs(
    repository,
    trees.flatMap((tree) => parts.map((part) => objectOf(tree, part)))
  )
  return (tree: string): Blobs =>
    new Map(
      parts.flatMap((part) => {
        const blob = stored.get(objectOf(tree, part))
        return blob === undefined ? [] : [[part, blob]]
      })
    )
})

/**
 * Has SQLite apply the journals that a command has left beside the user's file. Returns false if a program may be using it.
 * The file is only opened if nothing has changed since: nobody sees whether another computer is using it.
 */
async function applyLeftJournals(file: string, left: Blobs) {
  if (!journalsOf(file).some(exists)) return true
  const hasChanged = async (part: string) => {
    const blob = left.get(part)
    return blob === undefined ? exists(file + part) : !(await hasContent(file + part, blob.id))
  }
  // To read the database itself takes longest.
  for (const part of parts.toReversed()) if (await hasChanged(part)) return !hasJournal(file)
  return applyJournals(file)
}

interface Snapshots {
  readonly trees: readonly string[]
  readonly partsIn: (tree: string) => Blobs
  /** The snapshots before the first and after the last change of the database. */
  readonly first: string
  readonly last: string
}

/** Returns the new entry of the file in each snapshot, or undefined if the version to which it returns is unknown. */
const joinInSnapshots = Effect.fnUntraced(function* (
  storage: Storage,
  repository: Repository,
  file: string,
  { trees, partsIn, first, last }: Snapshots
) {
  const missing = "0".repeat(last.length)
  const joined = new Map<string, string | undefined>()
  const joinIn = Effect.fnUntraced(function* (tree: string) {
    const blobs = partsIn(tree)
    if (!blobs.has("") || blobs.size === 1) return blobs.get("")?.id ?? missing
    const ids = idsOf(blobs)
    if (!joined.has(ids)) joined.set(ids, yield* joinParts(storage, repository, blobs))
    return joined.get(ids)
  })
  const earliest = yield* joinIn(first)
  if (earliest === undefined) return undefined
  const latest = (yield* joinIn(last)) ?? earliest
  // Then it stays as it is, and the versions between these two don't matter. Each may take a second.
  const isEdited = exists(file) && !(yield* Effect.promise(() => hasContent(file, latest)))
  const mode = modeOf(file)
  const entries = new Map<string, Change["after"]>()
  for (const tree of trees) {
    const id = tree === first ? earliest : isEdited ? latest : ((yield* joinIn(tree)) ?? latest)
    if (id !== (partsIn(tree).get("")?.id ?? missing)) entries.set(tree, { mode: id === missing ? "000000" : mode, id })
  }
  return entries
})

const idsOf = (blobs: Blobs) => Array.from(blobs, ([part, { id }]) => `${id} ${part}`).join("\n")

/** Stores what a database contained. Returns undefined if that is unknown, as a program was changing it at that moment. */
const joinParts = Effect.fnUntraced(
  function* (storage: Storage, repository: Repository, blobs: Blobs) {
    const bytes = totalSize(blobs)
    if (bytes > maxBytes || !(yield* Effect.promise(() => hasRoom(bytes)))) return undefined
    const copy = join(yield* scratchFolder, "database")
    const contents = yield* storage.readBlobs(
      repository,
      Array.from(blobs.values(), ({ id }) => id)
    )
    const content = yield* tryFileWork(async () => {
      for (const [part, { id }] of blobs) await writeFile(copy + part, contents.get(id)!)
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
