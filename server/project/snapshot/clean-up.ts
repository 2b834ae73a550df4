// Cleans the stores of all folders while the server runs, also of those that are no longer opened.

import { mkdir, readdir, readFile, rm, stat, writeFile } from "node:fs/promises"
import { dirname, join } from "node:path"
import { Effect, Layer, Schedule } from "effect"
import { borrowedFolders, linkObjects, stopBorrowing } from "#server/project/git/storage/project-objects.ts"
import { cleanStore, isBeingDeleted } from "#server/project/snapshot/clean-store.ts"
import { findReferences } from "#server/project/snapshot/references.ts"
import { lockStore } from "#server/project/snapshot/store.ts"
import { databaseFile } from "#server/runtime/database/database.ts"
import { Flock } from "#server/runtime/file/directory-lock.ts"
import { isDirectory } from "#server/runtime/file/file-util.ts"
import { Path } from "#server/runtime/global.ts"
import { Hash } from "#server/runtime/hash.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

const hourMs = 60 * 60 * 1000
/** Long enough for every step to store its snapshots. */
const graceMs = 24 * hourMs

/** Cleans the stores that were last cleaned longer than `pauseMs` ago. */
export const cleanStores = Effect.fnUntraced(function* (data: string, pauseMs = 6 * hourMs, keptMs = graceMs) {
  const root = join(data, "snapshot")
  const names = yield* Effect.promise(() => readdir(root).catch(() => []))
  for (const name of names.filter(isBeingDeleted)) {
    const removal = Effect.tryPromise(() => rm(join(root, name), { recursive: true, force: true }))
    yield* Effect.ignore(removal, { log: "Warn", message: "an unused snapshot store was not deleted" })
  }
  const dueStores = yield* Effect.filter(storesAmong(root, names), (store) =>
    Effect.promise(async () => {
      const cleaned = await stat(join(store, "cleaned")).catch(() => undefined)
      const isDue = cleaned === undefined || Date.now() - cleaned.mtimeMs >= pauseMs
      return isDue || (await borrowedFolders(store)).length > 0
    })
  )
  if (dueStores.length === 0) return
  const references = yield* Effect.tryPromise(async () =>
    findReferences(await databasesOf(data), join(data, "storage", "writing"))
  )
  for (const store of dueStores) {
    const work = Effect.andThen(
      cleanStore(store, references, keptMs),
      Effect.promise(() => writeFile(join(store, "cleaned"), "").catch(() => {}))
    )
    yield* Effect.ignore(work, { log: "Warn", message: "a snapshot store was not cleaned" })
  }
})

const storesAmong = (root: string, names: readonly string[]) =>
  names.filter((name) => /^[\da-f]{40}$/.test(name)).map((name) => join(root, name))

/**
 * Earlier versions let the stores borrow the objects of the project's repository, and lost them when it was deleted. This
 * links them. Where it can't, the cleaning copies what is needed.
 */
export const linkBorrowed = Effect.fnUntraced(function* (data: string) {
  const root = join(data, "snapshot")
  const names = yield* Effect.promise(() => readdir(root).catch(() => []))
  for (const store of storesAmong(root, names)) {
    const folders = yield* Effect.promise(() => borrowedFolders(store))
    if (folders.length === 0 || !(yield* Effect.promise(() => linkObjects(folders, store)))) continue
    // With the lock, no snapshot can borrow what isn't linked yet.
    const finish = Effect.tryPromise(async () => {
      if (await linkObjects(folders, store)) await stopBorrowing(store)
    })
    yield* Effect.ignore(lockStore(store)(finish), { log: "Warn", message: "a snapshot store still borrows objects" })
  }
})

/**
 * Servers with different databases may share the data folder, and so the stores. Each one adds its own database to this
 * list.
 */
const listOf = (data: string) => join(data, "snapshot-databases")

async function databasesOf(data: string) {
  const list = listOf(data)
  const listed = await Promise.all(
    (await readdir(list).catch(() => [])).map((name) => readFile(join(list, name), "utf8"))
  )
  const localDatabases = (await readdir(data)).filter((name) => name.endsWith(".db")).map((name) => join(data, name))
  const present = []
  for (const file of new Set([...listed, ...localDatabases])) {
    if (await stat(file).catch(() => undefined)) present.push(file)
    // The database may be on a disk that isn't connected.
    else if (!(await isDirectory(dirname(file)))) throw new Error(`No such database: ${file}`)
  }
  return present
}

export const snapshotCleanUp = LayerNode.makeGlobalNode({
  name: "snapshot-clean-up",
  layer: Layer.effectDiscard(
    Effect.gen(function* () {
      const database = databaseFile()
      // Nobody else could read what the conversations refer to.
      if (database === ":memory:") return
      const list = listOf(Path.data)
      yield* Effect.tryPromise(async () => {
        await mkdir(list, { recursive: true })
        await writeFile(join(list, Hash.fast(database)), database)
      })
      yield* Flock.withLock("snapshot-clean-up", linkBorrowed(Path.data)).pipe(
        Effect.ignore({ log: "Warn", message: "the snapshot stores still borrow objects" })
      )
      yield* Flock.withLock("snapshot-clean-up", cleanStores(Path.data)).pipe(
        Effect.catchCause((cause) => Effect.logError("cleaning the snapshots failed", cause)),
        Effect.repeat(Schedule.spaced("1 hour")),
        Effect.delay("10 minutes")
      )
    }).pipe(Effect.ignore({ log: "Warn" }), Effect.forkScoped)
  ),
  dependencies: []
})
