// Searches the names and contents of the files in a folder. All paths are relative to it.

import { basename, dirname, join, relative, resolve, sep } from "node:path"
import { Context, Duration, Effect, Exit, Layer } from "effect"
import type { FileEntry, FileMatch, FindInput, GlobInput, GrepInput } from "#common/records/file.ts"
import { rank } from "#server/project/file/rank.ts"
import { resolveInside } from "#server/project/file/resolve-inside.ts"
import { Ripgrep, type SearchError } from "#server/project/ripgrep/ripgrep.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"

/** The folder may be a whole home directory. */
const maxFiles = 200_000
/** File names are searched on every key press. Lists longer than this are cached for a few seconds. */
const manyEntries = 5000

interface FileFilter {
  /** Excludes files by their path relative to the searched folder, before the limit is applied. */
  readonly accept?: (path: string) => boolean
}

export class Search extends Context.Service<
  Search,
  {
    /** Returns the files and directories whose paths resemble the query, best match first. */
    readonly find: (input: FindInput) => Effect.Effect<readonly FileEntry[], SearchError>
    readonly glob: (input: GlobInput & FileFilter) => Effect.Effect<readonly FileEntry[], SearchError>
    readonly grep: (input: GrepInput & FileFilter) => Effect.Effect<readonly FileMatch[], SearchError>
  }
>()("@kestrune/v2/FileSystem/Search") {
  static readonly layer = Layer.effect(
    Search,
    Effect.flatMap(Location, ({ directory }) => searchIn(directory))
  )
  static readonly node = LayerNode.makeLocationNode({
    service: Search,
    layer: Search.layer,
    dependencies: [FSUtil.node, Location.node, Ripgrep.node]
  })
}

export const searchIn = Effect.fnUntraced(function* (directory: string) {
  const fs = yield* FSUtil
  const ripgrep = yield* Ripgrep

  const [entries] = yield* Effect.suspend(() => ripgrep.find({ cwd: directory, pattern: "*", limit: maxFiles })).pipe(
    Effect.map(withDirectories),
    Effect.cachedInvalidateWithTTL((exit) =>
      Exit.isSuccess(exit) && exit.value.length > manyEntries ? Duration.seconds(5) : Duration.zero
    )
  )

  const toRelativePath = (folder: string, path: string) => relative(directory, join(resolve(directory, folder), path))

  return Search.of({
    find: Effect.fn("Search.find")(function* ({ query, type, limit = 50 }) {
      const all = yield* entries
      return rank(type === undefined ? all : all.filter((entry) => entry.type === type), query, limit)
    }),

    glob: Effect.fn("Search.glob")(function* ({ path = ".", limit = Infinity, ...query }) {
      const cwd = yield* resolveInside(fs, directory, path)
      const found = yield* ripgrep.glob({ ...query, cwd, limit })
      return found.map((entry) => ({ ...entry, path: toRelativePath(path, entry.path) }))
    }),

    grep: Effect.fn("Search.grep")(function* ({ path = ".", limit = Infinity, ...query }) {
      const real = yield* resolveInside(fs, directory, path)
      const isFolder = yield* fs.isDir(real)
      const target = isFolder ? { cwd: real } : { cwd: dirname(real), file: basename(real) }
      const found = yield* ripgrep.grep({ ...query, ...target, limit })
      return found.map((match) => {
        const { entry } = match
        // If a single file is searched, its name may be that of a link to it.
        return { ...match, entry: { ...entry, path: toRelativePath(path, isFolder ? entry.path : "") } }
      })
    })
  })
})

function withDirectories(files: readonly FileEntry[]): readonly FileEntry[] {
  const folders = new Set(["."])
  for (const { path } of files) {
    for (let folder = dirname(path); !folders.has(folder); folder = dirname(folder)) folders.add(folder)
  }
  folders.delete(".")
  return [...files, ...[...folders].map((folder) => ({ path: folder + sep, type: "directory" as const }))]
}
