// Makes one file of each SQLite database and its journals, on the disk and in the snapshots of a revert. The journal of one
// moment would destroy the database of another. And a program that closes a database moves its rows from the journal into
// the file, which must not look like an edit.

import { lstatSync } from "node:fs"
import { readFile, writeFile } from "node:fs/promises"
import { join } from "node:path"
import { Effect } from "effect"
import type { Change } from "#server/project/git/diff.ts"
import type { Git } from "#server/project/git/git.ts"
import type { Repository } from "#server/project/git/repository.ts"
import { scratchFolder, tryFileWork } from "#server/project/git/scratch-folder.ts"
import type { Patch } from "#server/project/snapshot/capture/patch.ts"
import type { Store } from "#server/project/snapshot/capture/store.ts"
import { type Kept, namesIn } from "#server/project/snapshot/revert/plan.ts"
import {
  applyJournals,
  databaseOf,
  isDatabase,
  isWhole,
  journalsOf
} from "#server/project/snapshot/revert/sqlite-files.ts"
import { toPath } from "#server/runtime/file/name-bytes.ts"

type Storage = Git["Service"]["storage"]

/** "-shm" only says where something is in "-wal", and SQLite makes it anew. */
const filesOf = (database: string) => [database, ...journalsOf(database), `${database}-shm`]

/**
 * Returns the patches with such snapshots. They no longer list the databases that can't be reverted: a program is using
 * them, or the snapshot lacks a part of them.
 */
export const joinJournals = Effect.fnUntraced(function* (storage: Storage, store: Store, patches: readonly Patch[]) {
  const fileOf = (name: string) => join(store.repository.worktree, name)
  const listed = [...new Set(patches.flatMap(({ files }) => namesIn(store, files)))]
  const present = [...new Set(listed.map(databaseOf))].filter((name) => isDatabase(fileOf(name)))
  // Only snapshots have a database that a command has moved or deleted.
  const withJournal = listed.filter((name) => databaseOf(name) !== name).map(databaseOf)
  const names = [...new Set([...present, ...withJournal])]
  if (names.length === 0) return { patches, kept: [] }
  const { trees, stored, joined, damaged } = yield* joinInSnapshots(storage, store.repository, patches, names)

  const isIncomplete = (name: string) => {
    const isPart = (file: string) => databaseOf(file) === name
    const { hash, files } = patches.find((patch) => namesIn(store, patch.files).some(isPart))!
    const object = `${hash}:${name}`
    // Git may ignore the database, but not its journal.
    const isUnknown = !stored.has(object) && !namesIn(store, files).includes(name)
    return isUnknown || damaged.has(object) || patches.some(({ large = [] }) => namesIn(store, large).some(isPart))
  }
  const incomplete = present.filter(isIncomplete).map(fileOf)
  const open = present.map(fileOf).filter((file) => !incomplete.includes(file) && !applyJournals(file))

  const left = new Set([...incomplete, ...open])
  const joinedFiles = new Set(Array.from(joined, fileOf))
  /** If a command has only changed the journal, the patch doesn't list the database. */
  const withDatabases = (files: readonly string[]) => {
    const databases = files.map(databaseOf).filter((file) => joinedFiles.has(file))
    return [...new Set([...files, ...databases])].filter((file) => !left.has(databaseOf(file)))
  }
  const namedAnyway = new Set(patches.flatMap(({ beyond = [] }) => beyond))
  return {
    patches: patches.map(({ hash, after, files, own, large, ...patch }): Patch => ({
      ...patch,
      hash: trees.get(hash) ?? hash,
      files: withDatabases(files),
      ...(after !== undefined && { after: trees.get(after) ?? after }),
      ...(own !== undefined && { own: withDatabases(own) }),
      ...(large !== undefined && { large: withDatabases(large) })
    })),
    kept: [
      ...incomplete.filter((file) => !namedAnyway.has(file)).map((file): Kept => ({ file, reason: "large" })),
      ...open.map((file): Kept => ({ file, reason: "open" }))
    ]
  }
})

/**
 * Maps the snapshots of the patches to those in which the journals are applied. Also returns what the former have `stored`,
 * as "tree:name", and which of these databases are `damaged`, because a program was changing them at that moment.
 */
const joinInSnapshots = Effect.fnUntraced(function* (
  storage: Storage,
  repository: Repository,
  patches: readonly Patch[],
  names: readonly string[]
) {
  const snapshots = [...new Set(patches.flatMap(({ hash, after = hash }) => [hash, after]))]
  const stored = yield* storage.findBlobs(
    repository,
    snapshots.flatMap((tree) => names.flatMap(filesOf).map((name) => `${tree}:${name}`))
  )
  const trees = new Map<string, string>()
  const joined = new Set<string>()
  const damaged = new Set<string>()
  for (const tree of snapshots) {
    const changes: Pick<Change, "path" | "after">[] = []
    for (const name of names) {
      const object = `${tree}:${name}`
      const database = stored.get(object)
      const journals = filesOf(name).filter((file) => file !== name && stored.has(`${tree}:${file}`))
      if (database === undefined || journals.length === 0) continue
      const content = yield* readJoined(storage, repository, tree, name)
      if (content === undefined) continue
      joined.add(name)
      if (content === "damaged") damaged.add(object)
      const id = content === "damaged" ? database.id : yield* storage.writeBlob(repository, content)
      changes.push({ path: name, after: { mode: modeOf(join(repository.worktree, name)), id } })
      changes.push(...journals.map((path) => ({ path, after: { mode: "000000", id: id.replaceAll(/./g, "0") } })))
    }
    if (changes.length > 0) trees.set(tree, yield* storage.changedTree(repository, tree, changes))
  }
  return { trees, stored, joined, damaged }
})

/** Returns what a database contained, or undefined if the file is none. */
const readJoined = Effect.fnUntraced(function* (storage: Storage, repository: Repository, tree: string, name: string) {
  const copy = join(yield* scratchFolder, "database")
  const copies = new Map([name, ...journalsOf(name)].map((file) => [`${tree}:${file}`, copy + file.slice(name.length)]))
  const contents = yield* storage.readBlobs(repository, [...copies.keys()])
  return yield* tryFileWork(async () => {
    for (const [object, content] of contents) await writeFile(copies.get(object)!, content)
    if (!isDatabase(copy)) return undefined
    return applyJournals(copy) && isWhole(copy) ? await readFile(copy) : "damaged"
  })
}, Effect.scoped)

/** The mode that the next snapshot gives to the file. Some disks call every file executable. */
const modeOf = (file: string) =>
  ((lstatSync(toPath(file), { throwIfNoEntry: false })?.mode ?? 0) & 0o100) === 0 ? "100644" : "100755"
