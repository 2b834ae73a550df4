// Loads the plugins that the configuration names, and those in its folders.

import { dirname, resolve } from "node:path"
import { Effect } from "effect"
import { isRecord, type JsonRecord } from "#common/json.ts"
import { type ConfigEntry, ConfigV2 } from "#server/config/location/config.ts"
import { findFiles } from "#server/config/markdown/definition.ts"
import { Npm } from "#server/config/npm/npm.ts"
import { createPluginEntry } from "#server/config/plugin/entry.ts"
import { withPluginTimeout } from "#server/config/plugin/loader.ts"
import { PluginError, pluginError, pluginSource, resolvePathPluginTarget } from "#server/config/plugin/specifier.ts"
import type { PluginDefinition, PluginHost } from "#server/config/v2/plugin/host.ts"
import { fromPromise, type PromisePlugin } from "#server/config/v2/plugin/promise.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { importModule } from "#server/runtime/import-module.ts"
import { Location } from "#server/runtime/location.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"

interface ConfiguredPlugin {
  /** A package of the registry, an absolute path or a file URL. */
  readonly package: string
  readonly options?: JsonRecord
}

/** Loads the plugins in the background, one after the other. Requests don't wait for them. */
export const externalPluginsPlugin = {
  id: "config-plugin",
  effect: Effect.fnUntraced(function* (host: PluginHost) {
    const { pure } = yield* RuntimeFlags
    if (!pure) yield* Effect.forkScoped(loadPlugins(host))
  })
}

const loadPlugins = Effect.fnUntraced(function* (host: PluginHost) {
  const entries = yield* ConfigV2.use((config) => config.entries())
  const { directory } = yield* Location
  const plugins = yield* Effect.forEach(entries, (entry) => pluginsOf(entry, directory))
  for (const plugin of plugins.flat()) {
    const logFailure = (error: unknown) =>
      Effect.logWarning("failed to load plugin", { plugin: plugin.package, error: errorMessage(error) })
    yield* Effect.catchDefect(Effect.catch(loadPlugin(plugin, host), logFailure), logFailure)
  }
})

const pluginsOf = Effect.fnUntraced(function* (entry: ConfigEntry, directory: string) {
  if (entry.type === "directory") {
    if (entry.untrustedRoot !== undefined) return []
    const files = yield* findFiles(entry.path, "{plugin,plugins}/*.{ts,js}")
    return files.map((path): ConfiguredPlugin => ({ package: path }))
  }
  const base = entry.path === undefined ? directory : dirname(entry.path)
  return (entry.info.plugins ?? []).map((item): ConfiguredPlugin => {
    const plugin = typeof item === "string" ? { package: item } : item
    return { ...plugin, package: resolvePluginPath(plugin.package, base) }
  })
})

const resolvePluginPath = (name: string, base: string) => (/^\.\.?\//.test(name) ? resolve(base, name) : name)

const loadPlugin = Effect.fnUntraced(function* ({ package: name, options = {} }: ConfiguredPlugin, host: PluginHost) {
  const entry = yield* withPluginTimeout(pluginSource(name) === "file" ? entryOfPath(name) : entryOfPackage(name))
  if (entry === undefined) return yield* new PluginError({ message: "it has no module to import" })
  const module = yield* withPluginTimeout(Effect.tryPromise({ try: () => importModule(entry), catch: pluginError }))
  const plugin = definitionOf(module["default"])
  if (plugin === undefined) return yield* Effect.logInfo("no plugin of the second runtime", { plugin: name })
  yield* host.plugin.add({ id: plugin.id, effect: (host) => plugin.effect({ ...host, options }) })
})

const entryOfPath = Effect.fnUntraced(function* (path: string) {
  const target = yield* resolvePathPluginTarget(path)
  return (yield* createPluginEntry(path, target, "server")).entry
})

const entryOfPackage = (name: string) =>
  Npm.use((npm) => npm.add(name)).pipe(
    Effect.mapError(pluginError),
    Effect.map(({ entrypoint }) => entrypoint)
  )

/** Returns undefined for plugins of the first runtime, which are in the same folders. */
function definitionOf(exported: unknown): PluginDefinition | undefined {
  if (!isRecord(exported) || typeof exported["id"] !== "string") return undefined
  if (typeof exported["effect"] === "function") return exported as unknown as PluginDefinition
  return typeof exported["setup"] === "function" ? fromPromise(exported as unknown as PromisePlugin) : undefined
}
