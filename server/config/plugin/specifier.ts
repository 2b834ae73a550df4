// Parses the specifier of a plugin: a package of the registry, or a path.

import { existsSync } from "node:fs"
import { dirname, isAbsolute, join, resolve } from "node:path"
import { fileURLToPath, pathToFileURL } from "node:url"
import { Effect, Schema } from "effect"
import type { JsonRecord } from "#common/json.ts"
import { parseSpecifier } from "#server/config/npm/installer.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { isDirectory } from "#server/runtime/file/file-util.ts"

export class PluginError extends Schema.TaggedError<PluginError>()("PluginError", {
  message: Schema.String,
  cause: Schema.optionalKey(Schema.Defect())
}) {}

export const pluginError = (cause: unknown) => new PluginError({ message: errorMessage(cause), cause })

/** An item of the setting "plugin". */
type PluginItem = string | readonly [specifier: string, options: JsonRecord]
export type PluginSource = "file" | "package"

export interface PluginOrigin {
  readonly spec: PluginItem
}

export const pluginSpecifier = (item: PluginItem) => (typeof item === "string" ? item : item[0])
export const pluginOptions = (item: PluginItem) => (typeof item === "string" ? undefined : item[1])

/** Names of packages can't begin with a dot. */
const isPathPluginSpec = (spec: string) => spec.startsWith("file://") || spec.startsWith(".") || isAbsolutePath(spec)
export const pluginSource = (spec: string): PluginSource => (isPathPluginSpec(spec) ? "file" : "package")

/** Converts a path to a file URL, so that it stays valid when the list is merged with those of other files. */
export const resolvePluginSpec = Effect.fnUntraced(function* (
  item: PluginItem,
  configFile: string
): Effect.fn.Return<PluginItem> {
  const spec = pluginSpecifier(item)
  if (!isPathPluginSpec(spec)) return item
  const url = toFileUrl(spec, dirname(configFile))
  // The loader will get the same error, and reports it.
  const resolved = yield* Effect.orElseSucceed(resolvePathPluginTarget(url), () => url)
  return typeof item === "string" ? resolved : [resolved, item[1]]
})

export const incompleteDirectory = "missing package.json or index file"

/** Returns the file URL of a module, or of a directory with a manifest. */
export const resolvePathPluginTarget = Effect.fnUntraced(function* (spec: string) {
  const url = toFileUrl(spec, process.cwd())
  const directory = yield* resolveTargetDirectory(url)
  if (directory === undefined) return url
  if (existsSync(join(directory, "package.json"))) return pathToFileURL(directory).href
  const index = resolveDirectoryIndex(directory)
  return index ?? (yield* new PluginError({ message: `Plugin directory ${directory} is ${incompleteDirectory}` }))
})

export const targetPath = (target: string) =>
  Effect.try({ try: () => (target.startsWith("file://") ? fileURLToPath(target) : target), catch: pluginError })

/** Returns the target's path if it is a directory. */
export const resolveTargetDirectory = Effect.fnUntraced(function* (target: string) {
  const path = yield* targetPath(target)
  return (yield* Effect.promise(() => isDirectory(path))) ? path : undefined
})

export function resolveDirectoryIndex(directory: string) {
  const file = ["ts", "mts", "js", "mjs", "cjs"].map((type) => join(directory, `index.${type}`)).find(existsSync)
  return file && pathToFileURL(file).href
}

/** Keeps only the last entry of each plugin. Two versions of a package count as the same plugin. */
export const deduplicatePluginOrigins = Effect.fnUntraced(function* <Origin extends PluginOrigin>(
  origins: readonly Origin[]
) {
  const keys = yield* Effect.forEach(origins, (origin) => {
    const spec = pluginSpecifier(origin.spec)
    return spec.startsWith("file://") ? Effect.succeed(spec) : Effect.map(parseSpecifier(spec), ({ pkg }) => pkg)
  })
  return origins.filter((_, index) => keys.lastIndexOf(keys[index]!) === index)
})

const isAbsolutePath = (path: string) => isAbsolute(path) || /^[a-z]:[\\/]/i.test(path)

function toFileUrl(spec: string, base: string) {
  if (spec.startsWith("file://")) return spec
  if (!isAbsolutePath(spec)) return pathToFileURL(resolve(base, spec)).href
  return pathToFileURL(spec, { windows: process.platform === "win32" || !isAbsolute(spec) }).href
}
