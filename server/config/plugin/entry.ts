// Which file of a plugin is imported, and whether the plugin fits this server.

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

/** A package may bring a plugin for the server and another for a terminal interface. */
export type PluginKind = "server" | "tui"

export interface PluginEntry {
  readonly spec: string
  readonly source: PluginSource
  /** Path or file URL of the module or of the package's directory. */
  readonly target: string
  readonly pkg: Package | undefined
  /** What to import; nothing when the plugin has nothing of the kind. */
  readonly entry: string | undefined
}

export const createPluginEntry = Effect.fnUntraced(function* (spec: string, target: string, kind: PluginKind) {
  const source = pluginSource(spec)
  const directory = yield* resolveTargetDirectory(target)
  const reading = Effect.mapError(readPackage(directory ?? dirname(yield* targetPath(target))), pluginError)
  const pkg = yield* source === "package" ? reading : Effect.orElseSucceed(reading, () => undefined)
  const declared = pkg && declaredEntry(pkg, kind, directory !== undefined)
  if (pkg === undefined || declared === undefined) {
    const entry = directory === undefined ? target : undeclaredEntry(directory, source, kind, pkg)
    return { spec, source, target, pkg, entry } satisfies PluginEntry
  }
  const entry = resolvePackagePath(pkg, declared)
  if (entry !== undefined) return { spec, source, target, pkg, entry } satisfies PluginEntry
  return yield* new PluginError({ message: `Plugin ${spec} names ${declared}, which is no module of its package` })
})

/** "main" beside a single file is that of the project around it, which is no plugin and must not be run. */
function declaredEntry(pkg: Package, kind: PluginKind, isWholePackage: boolean) {
  const { exports } = pkg.json
  const exported = isRecord(exports) ? extractExportValue(exports[`./${kind}`]) : undefined
  return exported ?? (kind === "server" && isWholePackage ? packageMain(pkg) : undefined)
}

/** A directory can't be imported; its index file stands for it. */
function undeclaredEntry(directory: string, source: PluginSource, kind: PluginKind, pkg: Package | undefined) {
  const isClosed = source === "package" && (kind === "tui" || isRecord(pkg?.json["exports"]))
  return isClosed ? undefined : resolveDirectoryIndex(directory)
}

/** Versions below 1 promise nothing, so nothing is checked for them. */
export const checkPluginCompatibility = Effect.fnUntraced(function* (pkg: Package | undefined, running: string) {
  const engines = pkg?.json["engines"]
  const range = isRecord(engines) ? engines["kestrune"] : undefined
  if (typeof range !== "string") return
  const { default: semver } = yield* Effect.promise(() => import("semver"))
  if (semver.valid(running) === null || semver.major(running) === 0 || semver.satisfies(running, range)) return
  return yield* new PluginError({ message: `Plugin requires kestrune ${range} but running ${running}` })
})
