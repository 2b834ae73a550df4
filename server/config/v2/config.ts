// The configuration documents of a location, unmerged: each reader lets a later one override an earlier one.

import { basename, resolve } from "node:path"
import { Context, Effect, Layer } from "effect"
import { fileNames, filesOf, folderName } from "#server/config/paths.ts"
import { Policy } from "#server/config/v2/policy.ts"
import type { ConfigInfoV2 } from "#server/config/v2/schema.ts"
import { readableText } from "#server/runtime/file/encoding.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Flag } from "#server/runtime/flag.ts"
import { Path } from "#server/runtime/global.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"

interface ConfigDocument {
  readonly type: "document"
  readonly path?: string
  readonly info: ConfigInfoV2
}
/** A configuration folder, whose subfolders their readers look into themselves. */
interface ConfigDirectory {
  readonly type: "directory"
  readonly path: string
}
export type ConfigEntry = ConfigDocument | ConfigDirectory

export class ConfigV2 extends Context.Service<
  ConfigV2,
  {
    /** The same for the whole life of the location. */
    readonly entries: () => Effect.Effect<ReadonlyArray<ConfigEntry>>
  }
>()("@kestrune/v2/Config") {
  static readonly layer = Layer.effect(ConfigV2, Effect.gen(make))
  static readonly node = LayerNode.makeLocationNode({
    service: ConfigV2,
    layer: ConfigV2.layer,
    dependencies: [FSUtil.node, Location.node, Policy.node]
  })
}

/** What the documents among the entries say, in their order. */
export const documents = (entries: ReadonlyArray<ConfigEntry>) =>
  entries.flatMap((entry) => (entry.type === "document" ? [entry.info] : []))

/** The value that the last document to have one gives a key. */
export const latest = <Key extends keyof ConfigInfoV2>(entries: ReadonlyArray<ConfigEntry>, key: Key) =>
  documents(entries).findLast((info) => info[key] !== undefined)?.[key]

function* make() {
  const fs = yield* FSUtil
  const policy = yield* Policy
  const { directory, project } = yield* Location

  const targets = [folderName, ...fileNames.toReversed()]
  const isProject = resolve(directory) !== resolve(Path.config) && !Flag.KESTRUNE_DISABLE_PROJECT_CONFIG
  const found = isProject ? (yield* fs.up({ targets, start: directory, stop: project.directory })).toReversed() : []
  const isFolder = (path: string) => basename(path) === folderName
  const folders = yield* Effect.filter(found.filter(isFolder), fs.isDir)

  const entries = [
    yield* readFolder(Path.config),
    yield* Effect.forEach(
      found.filter((path) => !isFolder(path)),
      readFile
    ),
    yield* Effect.forEach(folders, readFolder)
  ].flat(2)

  // The last statement decides, and a project must not lift what the user has laid down.
  const statements = documents(entries)
    .toReversed()
    .flatMap(({ experimental }) => experimental?.policies ?? [])
  yield* policy.load(statements)

  return ConfigV2.of({ entries: () => Effect.succeed(entries) })
}

const readFolder = Effect.fnUntraced(function* (
  path: string
): Effect.fn.Return<ReadonlyArray<ConfigEntry>, never, FSUtil> {
  return [...(yield* Effect.forEach(filesOf(path), readFile)).flat(), { type: "directory", path }]
})

const readFile = Effect.fnUntraced(function* (
  path: string
): Effect.fn.Return<ReadonlyArray<ConfigEntry>, never, FSUtil> {
  const text = yield* FSUtil.use((fs) => fs.readFile(path)).pipe(
    Effect.map(readableText),
    Effect.catchReason("PlatformError", "NotFound", () => Effect.undefined),
    Effect.orDie
  )
  if (!text) return []
  const { decodeDocument } = yield* Effect.promise(() => import("#server/config/v2/document.ts"))
  const info = yield* decodeDocument(text, path)
  return info === undefined ? [] : [{ type: "document", path, info }]
})
