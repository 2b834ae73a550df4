// Finds files and lines anywhere in a location. All paths are relative to it.

import { basename, dirname, join, relative, resolve, sep } from "node:path"
import { Context, Duration, Effect, Exit, Layer } from "effect"
import { type FileEntry, type FileMatch, type FindInput, type GlobInput, type GrepInput } from "#common/file.ts"
import { confine } from "#server/project/file/confine.ts"
import { rank } from "#server/project/file/rank.ts"
import { Ripgrep, type SearchError } from "#server/project/ripgrep/ripgrep.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"

/** A location may be a whole home directory. */
const maxFiles = 200_000
/** Names are searched at every key that the user types. A list this long is worth keeping until the next key. */
const manyEntries = 5000

export class Search extends Context.Service<
  Search,
  {
    /** Files, and the directories that hold some, whose paths resemble the query; the best first. */
    readonly find: (input: FindInput) => Effect.Effect<ReadonlyArray<FileEntry>, SearchError>
    readonly glob: (input: GlobInput) => Effect.Effect<ReadonlyArray<FileEntry>, SearchError>
    readonly grep: (input: GrepInput) => Effect.Effect<ReadonlyArray<FileMatch>, SearchError>
  }
>()("@kestrune/v2/FileSystem/Search") {
  static readonly layer = Layer.effect(Search, Effect.gen(make))
  static readonly node = LayerNode.makeLocationNode({
    service: Search,
    layer: Search.layer,
    dependencies: [FSUtil.node, Location.node, Ripgrep.node]
  })
}

function* make() {
  const fs = yield* FSUtil
  const { directory } = yield* Location
  const ripgrep = yield* Ripgrep

  const [entries] = yield* Effect.suspend(() => ripgrep.find({ cwd: directory, pattern: "*", limit: maxFiles })).pipe(
    Effect.map(withDirectories),
    Effect.cachedInvalidateWithTTL((exit) =>
      Exit.isSuccess(exit) && exit.value.length > manyEntries ? Duration.seconds(5) : Duration.zero
    )
  )

  const within = (folder: string, entry: FileEntry) => ({
    ...entry,
    path: relative(directory, join(resolve(directory, folder), entry.path))
  })

  return Search.of({
    find: Effect.fn("Search.find")(function* ({ query, type, limit = 50 }) {
      const all = yield* entries
      return rank(type === undefined ? all : all.filter((entry) => entry.type === type), query, limit)
    }),

    glob: Effect.fn("Search.glob")(function* ({ pattern, path = ".", limit = Infinity }) {
      const found = yield* ripgrep.glob({ cwd: yield* confine(fs, directory, path), pattern, limit })
      return found.map((entry) => within(path, entry))
    }),

    grep: Effect.fn("Search.grep")(function* ({ path = ".", limit = Infinity, ...query }) {
      const real = yield* confine(fs, directory, path)
      if (yield* fs.isDir(real)) {
        const found = yield* ripgrep.grep({ ...query, cwd: real, limit })
        return found.map((match) => ({ ...match, entry: within(path, match.entry) }))
      }
      const found = yield* ripgrep.grep({ ...query, cwd: dirname(real), file: basename(real), limit })
      return found.map((match) => ({ ...match, entry: within(path, { path: "", type: "file" }) }))
    })
  })
}

const withDirectories = (files: ReadonlyArray<FileEntry>): ReadonlyArray<FileEntry> => {
  const folders = new Set(["."])
  for (const { path } of files) {
    for (let folder = dirname(path); !folders.has(folder); folder = dirname(folder)) folders.add(folder)
  }
  folders.delete(".")
  return [...files, ...[...folders].map((folder) => ({ path: folder + sep, type: "directory" as const }))]
}
