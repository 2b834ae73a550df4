// The configuration documents of a location, sorted by precedence but not merged. Both runtimes read them.

import { resolve } from "node:path"
import { Context, Effect, Layer } from "effect"
import { Policy } from "#server/config/location/policy.ts"
import type { ConfigInfoV2 } from "#server/config/location/schema.ts"
import { directories, groupByOwner, isOwnFile, projectFiles, settingsFilesOf } from "#server/config/paths.ts"
import { readSettingsText } from "#server/config/text/settings-text.ts"
import { reviewFolder } from "#server/config/trust/review.ts"
import { Trust } from "#server/config/trust/trust.ts"
import { withoutUserOnly } from "#server/config/trust/withhold.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Flag } from "#server/runtime/flag.ts"
import { Path } from "#server/runtime/global.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"

interface ConfigDocument {
  readonly type: "document"
  readonly path?: string
  readonly info: ConfigInfoV2
  readonly untrustedRoot?: string
}
/** A configuration folder. The readers of agents, commands and skills search its subfolders themselves. */
export interface ConfigDirectory {
  readonly type: "directory"
  readonly path: string
  /** The root of the project if the user hasn't agreed to its settings. */
  readonly untrustedRoot?: string
}
export type ConfigEntry = ConfigDocument | ConfigDirectory

export class ConfigV2 extends Context.Service<
  ConfigV2,
  {
    /** Doesn't change during the lifetime of the location. */
    readonly entries: () => Effect.Effect<readonly ConfigEntry[]>
  }
>()("@kestrune/v2/Config") {
  static readonly layer = Layer.effect(ConfigV2, Effect.gen(make))
  static readonly node = LayerNode.makeLocationNode({
    service: ConfigV2,
    layer: ConfigV2.layer,
    dependencies: [FSUtil.node, Location.node, Policy.node, Trust.node]
  })
}

/** Returns the settings of all documents, in their order. */
export const settingsOf = (entries: readonly ConfigEntry[]) =>
  entries.flatMap((entry) => (entry.type === "document" ? [entry.info] : []))

/** Returns the value of a key in the last document that has it. */
export const latest = <Key extends keyof ConfigInfoV2>(entries: readonly ConfigEntry[], key: Key) =>
  settingsOf(entries).findLast((info) => info[key] !== undefined)?.[key]

function* make() {
  const policy = yield* Policy
  const { directory, project } = yield* Location
  const instance = { directory, worktree: project.directory }

  const isProject = resolve(directory) !== resolve(Path.config) && !Flag.KESTRUNE_DISABLE_PROJECT_CONFIG
  const trust = isProject ? yield* reviewFolder(instance) : undefined
  const untrustedRoot = trust?.isAgreed === false ? trust.folder.root : undefined
  const { ownFolders, project: projectFolders } = groupByOwner(isProject ? yield* directories(instance) : [Path.config])
  const entries = [
    yield* Effect.forEach(ownFolders, (path) => readFolder(path)),
    yield* Effect.forEach(isProject ? yield* projectFiles(instance) : [], (path) => readFile(path, untrustedRoot)),
    yield* Effect.forEach(projectFolders, (path) => readFolder(path, untrustedRoot))
  ].flat(2)

  // The last matching statement applies, so the order is reversed: a project must not override the user's policy.
  const statements = settingsOf(entries)
    .toReversed()
    .flatMap(({ experimental }) => experimental?.policies ?? [])
  yield* policy.load(statements)

  return ConfigV2.of({ entries: () => Effect.succeed(entries) })
}

const readFolder = Effect.fnUntraced(function* (
  path: string,
  untrustedRoot?: string
): Effect.fn.Return<readonly ConfigEntry[], never, FSUtil> {
  const files = yield* Effect.forEach(settingsFilesOf(path), (file) => readFile(file, untrustedRoot))
  return [...files.flat(), { type: "directory", path, ...(untrustedRoot !== undefined && { untrustedRoot }) }]
})

const readFile = Effect.fnUntraced(function* (
  path: string,
  untrustedRoot: string | undefined
): Effect.fn.Return<readonly ConfigEntry[], never, FSUtil> {
  const text = yield* FSUtil.use((fs) => readSettingsText(fs, path)).pipe(
    Effect.catchReason("PlatformError", "NotFound", () => Effect.undefined),
    Effect.orDie
  )
  if (!text) return []
  const { decodeDocument } = yield* Effect.promise(() => import("#server/config/location/document.ts"))
  const isOwn = isOwnFile(path)
  const root = isOwn ? undefined : untrustedRoot
  const info = yield* decodeDocument(text, path, root !== undefined)
  if (info === undefined) return []
  const applied = isOwn ? info : withoutUserOnly(info)
  return [{ type: "document", path, info: applied, ...(root !== undefined && { untrustedRoot: root }) }]
})
