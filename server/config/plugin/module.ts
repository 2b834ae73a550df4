// Finds the plugins that a module exports. Throws if the module is invalid.

import { isRecord } from "#common/json.ts"
import type { ServerPlugin } from "#server/config/plugin/hooks.ts"
import type { LoadedPlugin } from "#server/config/plugin/loader.ts"

type Module = Pick<LoadedPlugin, "spec" | "source" | "pkg" | "mod">

/** Returns `server` of a default export {id, server}, or all exported functions of a module in the older format. */
export function serverPlugins(module: Module): readonly ServerPlugin[] {
  // An empty list is no error: the plugin is skipped without a report.
  if (isForSecondRuntime(module.mod["default"])) return []
  const plugin = readV1Plugin(module)
  if (plugin === undefined) return getLegacyPlugins(module)
  // Called for its check alone: it throws when no id can be found, and the id itself isn't needed
  // here.
  resolvePluginId(module, plugin.id)
  return [plugin.server]
}

/** Both runtimes search for plugins in the same places. */
const isForSecondRuntime = (plugin: unknown) =>
  isRecord(plugin) &&
  plugin["server"] === undefined &&
  [plugin["effect"], plugin["setup"]].some((begin) => typeof begin === "function")

/**
 * Undefined means the older format. One known key is enough to count as the newer one, so {id:
 * "x"} without a server throws instead of being read as an older module.
 */
function readV1Plugin({ spec, mod: { default: plugin } }: Module) {
  if (!isRecord(plugin) || !["id", "server", "tui"].some((key) => key in plugin)) return undefined
  const { id, server, tui } = plugin
  if (server !== undefined && typeof server !== "function") throw new Error(`Plugin ${spec} has invalid server export`)
  if (tui !== undefined && typeof tui !== "function") throw new Error(`Plugin ${spec} has invalid tui export`)
  if (server && tui) throw new Error(`Plugin ${spec} must default export either server() or tui(), not both`)
  if (!server) throw new Error(`Plugin ${spec} must default export an object with server()`)
  // Bound, because `server` is later called as a bare function and would lose its `this`.
  return { id, server: server.bind(plugin) as ServerPlugin }
}

function resolvePluginId({ spec, source, pkg }: Module, exportedId: unknown) {
  // Only a package can fall back to the name in its manifest. A path plugin must export the id
  // itself.
  const id = nonEmptyText(exportedId) ?? (source === "package" ? nonEmptyText(pkg?.json["name"]) : undefined)
  if (id !== undefined) return id
  throw new Error(
    source === "file" ? `Path plugin ${spec} must export id` : `Plugin package ${pkg?.manifestPath} is missing name`
  )
}

/**
 * Trims the text, so " a " gives "a" and a blank text counts as missing.
 */
const nonEmptyText = (value: unknown) => (typeof value === "string" && value.trim()) || undefined

function getLegacyPlugins({ mod }: Module) {
  // Sorting makes the start order independent of the export order. The Set starts a function once
  // even if it is exported both by name and as default.
  const names = Object.keys(mod).toSorted()
  return [...new Set(names.map((name) => mod[name]))].map((value) => {
    const server = isRecord(value) ? value["server"] : value
    // One export of another kind, such as a text constant, rejects the whole module.
    if (typeof server !== "function") throw new Error("Plugin export is not a function")
    return server as ServerPlugin
  })
}
