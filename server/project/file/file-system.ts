// Lists, reads and searches the files of a folder for clients. No path can leave the folder, neither by ".." nor
// through a symbolic link.

import { join, relative, resolve, sep } from "node:path"
import { Context, Effect, Layer, type PlatformError, RcMap, type Scope, type Stream } from "effect"
import { compareNames } from "#common/file-name/name-order.ts"
import type { FileEntry } from "#common/records/file.ts"
import { resolveInside } from "#server/project/file/resolve-inside.ts"
import { type Search, searchIn } from "#server/project/file/search.ts"
import { Ripgrep } from "#server/project/ripgrep/ripgrep.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { mimeType } from "#server/runtime/file/path.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

/** Paths that leave the folder, don't exist or have the wrong type are defects. */
type FolderFiles = Search["Service"] & {
  readonly read: (input: {
    readonly path: string
  }) => Effect.Effect<{ readonly content: Uint8Array; readonly mime: string }>
  /** For files of any size. The stream ends after `size` bytes, also if the file grows meanwhile. */
  readonly stream: (input: { readonly path: string }) => Effect.Effect<{
    readonly content: Stream.Stream<Uint8Array, PlatformError.PlatformError>
    readonly size: number
  }>
  readonly size: (input: { readonly path: string }) => Effect.Effect<number>
  /** Directories first, then files, each by name. */
  readonly list: (input?: { readonly path?: string }) => Effect.Effect<readonly FileEntry[]>
}

export class FileSystem extends Context.Service<
  FileSystem,
  {
    /** This doesn't open an instance: merely looking at a folder must not run the programs that its settings name. */
    readonly of: (directory: string) => Effect.Effect<FolderFiles, never, Scope.Scope>
  }
>()("@kestrune/v2/FileSystem") {
  static readonly layer = Layer.effect(FileSystem, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: FileSystem,
    layer: FileSystem.layer,
    dependencies: [FSUtil.node, Ripgrep.node]
  })
}

function* make() {
  // Search results of a folder are cached between key presses.
  const folders = yield* RcMap.make({ lookup: filesIn, idleTimeToLive: "10 seconds" })
  return FileSystem.of({ of: (directory) => RcMap.get(folders, directory) })
}

const filesIn = Effect.fnUntraced(function* (directory: string) {
  const fs = yield* FSUtil

  const find = Effect.fnUntraced(function* (path: string) {
    const real = yield* resolveInside(fs, directory, path)
    const { type, size } = yield* fs.stat(real)
    return type === "File" ? { real, size } : yield* Effect.die(new Error("Path is not a file"))
  }, Effect.orDie)

  return {
    ...(yield* searchIn(directory)),

    read: Effect.fn("FileSystem.read")(function* ({ path }) {
      const { real } = yield* find(path)
      return { content: yield* fs.readFile(real), mime: mimeType(path) }
    }, Effect.orDie),

    stream: ({ path }) =>
      Effect.map(find(path), ({ real, size }) => ({ content: fs.stream(real, { bytes: size }), size })),

    size: ({ path }) => Effect.map(find(path), ({ size }) => size),

    list: Effect.fn("FileSystem.list")(function* ({ path = "." } = {}) {
      const real = yield* resolveInside(fs, directory, path)
      if (!(yield* fs.isDir(real))) return yield* Effect.die(new Error("Path is not a directory"))
      const folder = relative(directory, resolve(directory, path))
      const entries = yield* fs.readDirectoryEntries(real)
      const ofType = (type: FileEntry["type"], end: string) =>
        entries
          .filter((entry) => entry.type === type)
          .map(({ name }) => ({ path: join(folder, name) + end, type }))
          .toSorted((one, other) => compareNames(one.path, other.path))
      return [...ofType("directory", sep), ...ofType("file", "")]
    }, Effect.orDie)
  } satisfies FolderFiles
})
