// Stores JSON documents as files. A key is a list of names, which become folders.

import { join } from "node:path"
import { Context, Effect, Layer, type PlatformError } from "effect"
import { NotFoundError } from "#server/runtime/error/not-found.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Path } from "#server/runtime/global.ts"
import { KeyedMutex } from "#server/runtime/keyed-mutex.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { AppProcess } from "#server/runtime/process/child-process.ts"
import { fileOf, folderOf, type Key } from "#server/runtime/storage/key.ts"
import { migrate } from "#server/runtime/storage/migration.ts"

type StorageEffect<A, E = never> = Effect.Effect<A, E | PlatformError.PlatformError>

/** Dies for keys with invalid names, such as "..". */
export class Storage extends Context.Service<
  Storage,
  {
    readonly read: <A>(key: Key) => StorageEffect<A, NotFoundError>
    readonly write: (key: Key, document: unknown) => StorageEffect<void>
    /** `change` edits the document in place. */
    readonly update: <A>(key: Key, change: (document: A) => void) => StorageEffect<A, NotFoundError>
    /** Succeeds if the document does not exist. */
    readonly remove: (key: Key) => StorageEffect<void>
    /** Returns the full keys of all documents below the prefix, sorted. */
    readonly list: (prefix: Key) => StorageEffect<readonly Key[]>
  }
>()("@kestrune/Storage") {
  static readonly layerAt = (data: string) =>
    Layer.effect(
      Storage,
      Effect.gen(() => make(data))
    )
  static readonly node = LayerNode.makeGlobalNode({
    service: Storage,
    layer: Storage.layerAt(Path.data),
    dependencies: [AppProcess.node, FSUtil.node]
  })
}

function* make(data: string) {
  const fs = yield* FSUtil
  const root = join(data, "storage")
  const mutex = KeyedMutex.makeUnsafe<string>()
  const migrateOnce = yield* Effect.cached(
    Effect.uninterruptible(Effect.provideContext(migrate(data, root), yield* Effect.context<AppProcess | FSUtil>()))
  )

  const withFile = <A, E>(key: Key, work: (file: string) => Effect.Effect<A, E>) =>
    Effect.flatMap(migrateOnce, () => work(fileOf(root, key)))
  /** Locks only for changes. Reading needs no lock, because documents are replaced atomically. */
  const withLockedFile = <A, E>(key: Key, work: (file: string) => Effect.Effect<A, E>) =>
    withFile(key, (file) => mutex.withLock(file)(work(file)))

  const readFile = <A>(file: string) =>
    Effect.catchReason(fs.readJson(file) as StorageEffect<A>, "PlatformError", "NotFound", () =>
      Effect.fail(new NotFoundError({ message: `Resource not found: ${file}` }))
    )

  return Storage.of({
    read: <A>(key: Key) => withFile(key, readFile<A>),
    write: (key, document) => withLockedFile(key, (file) => fs.writeJson(file, document)),
    update: <A>(key: Key, change: (document: A) => void) =>
      withLockedFile(key, (file) =>
        Effect.tap(readFile<A>(file), (document) => {
          change(document)
          return fs.writeJson(file, document)
        })
      ),
    remove: Effect.fn("Storage.remove")((key) => withLockedFile(key, fs.remove)),
    list: Effect.fn("Storage.list")(function* (prefix) {
      yield* migrateOnce
      const files = yield* fs.glob("**/*.json", { cwd: folderOf(root, prefix), dot: true })
      const names = files.map((file) => file.slice(0, -".json".length)).toSorted((a, b) => a.localeCompare(b))
      return names.map((name) => [...prefix, ...name.split("/")])
    })
  })
}
