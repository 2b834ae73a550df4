// Finds the module of a plugin, and checks whether the plugin supports this server's version.

import { dirname } from "node:path"
import { Effect } from "effect"
import { isRecord } from "#common/json.ts"
import {
  extractExportValue,
  type Package,
  packageMain,
  readPackage,
  resolvePackagePath
} from "#server/config/npm/manifest.ts"
import {
  PluginError,
  pluginError,
  type PluginSource,
  pluginSource,
  resolveDirectoryIndex,
  resolveTargetDirectory,
  targetPath
} from "#server/config/plugin/specifier.ts"

/** A package may contain a plugin for the server and one for a terminal interface. */
export type PluginKind = "server" | "tui"

export interface PluginEntry {
  readonly spec: string
  readonly source: PluginSource
  /** Path or file URL of the module or the package's folder. */
  readonly target: string
  readonly pkg: Package | undefined
  /** The module to import, or undefined if the package has no plugin of this kind. */
  readonly entry: string | undefined
}

export const createPluginEntry = Effect.fnUntraced(function* (spec: string, target: string, kind: PluginKind) {
  const source = pluginSource(spec)
  const directory = yield* resolveTargetDirectory(target)
  const readManifest = Effect.mapError(readPackage(directory ?? dirname(yield* targetPath(target))), pluginError)
  const pkg = yield* source === "package" ? readManifest : Effect.orElseSucceed(readManifest, () => undefined)
  const declaredPath = pkg && declaredEntry(pkg, kind, directory !== undefined)
  if (pkg === undefined || declaredPath === undefined) {
    const entry = directory === undefined ? target : undeclaredEntry(directory, source, kind, pkg)
    return { spec, source, target, pkg, entry } satisfies PluginEntry
  }
  const entry = resolvePackagePath(pkg, declaredPath)
  if (entry !== undefined) return { spec, source, target, pkg, entry } satisfies PluginEntry
  return yield* new PluginError({ message: `Plugin ${spec} names ${declaredPath}, which is no module of its package` })
})

/**
 * For a single file, "main" of the nearest manifest is ignored: it belongs to the surrounding project and must not be
 * run.
 */
function declaredEntry(pkg: Package, kind: PluginKind, isWholePackage: boolean) {
  const { exports } = pkg.json
  const exported = isRecord(exports) ? extractExportValue(exports[`./${kind}`]) : undefined
  return exported ?? (kind === "server" && isWholePackage ? packageMain(pkg) : undefined)
}

/** Returns the index file of a folder, since a folder can't be imported. */
function undeclaredEntry(directory: string, source: PluginSource, kind: PluginKind, pkg: Package | undefined) {
  const hidesIndex = source === "package" && (kind === "tui" || isRecord(pkg?.json["exports"]))
  return hidesIndex ? undefined : resolveDirectoryIndex(directory)
}

/** Versions below 1 have no compatibility rules, so nothing is checked for them. */
export const checkPluginCompatibility = Effect.fnUntraced(function* (pkg: Package | undefined, serverVersion: string) {
  const engines = pkg?.json["engines"]
  const range = isRecord(engines) ? engines["kestrune"] : undefined
  if (typeof range !== "string") return
  const { default: semver } = yield* Effect.promise(() => import("semver"))
  if (
    semver.valid(serverVersion) === null ||
    semver.major(serverVersion) === 0 ||
    semver.satisfies(serverVersion, range)
  )
    return
  return yield* new PluginError({ message: `Plugin requires kestrune ${range} but running ${serverVersion}` })
})
