// Loads the modules of the configured plugins. If one fails, the others still load.

import { Effect, Result } from "effect"
import { Npm } from "#server/config/npm/npm.ts"
import {
  checkPluginCompatibility,
  createPluginEntry,
  type PluginEntry,
  type PluginKind
} from "#server/config/plugin/entry.ts"
import {
  incompleteDirectory,
  PluginError,
  pluginError,
  pluginOptions,
  type PluginOrigin,
  pluginSource,
  pluginSpecifier,
  resolvePathPluginTarget
} from "#server/config/plugin/specifier.ts"
import { importModule } from "#server/runtime/import-module.ts"
import { version } from "#server/runtime/version.ts"

/**
 * A plugin whose module has been imported but not yet started. `options` is undefined when the
 * item is a plain string, and `mod` holds the raw exports, which `serverPlugins` checks later.
 */
export interface LoadedPlugin extends PluginEntry {
  readonly options: ReturnType<typeof pluginOptions>
  readonly mod: Readonly<Record<string, unknown>>
}

interface LoadFailure {
  readonly stage: "install" | "entry" | "missing" | "compatibility" | "load"
  readonly error: PluginError
}

interface LoadRequest {
  readonly items: readonly PluginOrigin[]
  readonly kind: PluginKind
  /** Plugins with an incomplete directory are retried after this. */
  readonly wait: Effect.Effect<void>
  readonly report: (spec: string, failure: LoadFailure) => Effect.Effect<void>
}

/** Loads all plugins concurrently, and returns the successful ones in the order of the configuration. */
const loadExternal = Effect.fn("PluginLoader.loadExternal")(function* ({ items, kind, wait, report }: LoadRequest) {
  const attempt = (origin: PluginOrigin) => Effect.result(load(origin, kind))
  // Each attempt ends in a Result instead of failing, so one broken plugin can't interrupt the
  // others, and `attempts[index]` belongs to `items[index]`.
  const attempts = yield* Effect.forEach(items, attempt, { concurrency: "unbounded" })
  // Nothing waits yet: `cached` runs the effect at the first use and shares its outcome. Three
  // retried plugins cause one wait, and none at all cause no wait.
  const waitOnce = yield* Effect.cached(wait)

  const loadedPlugins: LoadedPlugin[] = []
  // Goes through the items one by one, so that retries, reports and results follow the
  // configuration, whichever import finished first.
  for (const [index, origin] of items.entries()) {
    const first = attempts[index]!
    const isRetried = Result.isFailure(first) && deservesRetry(origin, first.failure)
    const result = isRetried ? yield* Effect.andThen(waitOnce, attempt(origin)) : first
    if (Result.isSuccess(result)) loadedPlugins.push(result.success)
    else yield* report(pluginSpecifier(origin.spec), result.failure)
  }
  return loadedPlugins
})

export const PluginLoader = { loadExternal }

/**
 * Limits the time of a step, since a folder waits for its plugins. An install continues in the background, for the next
 * opening.
 */
export const withPluginTimeout = <A, R>(step: Effect.Effect<A, PluginError, R>) =>
  Effect.timeoutOrElse(step, {
    duration: "30 seconds",
    orElse: () => new PluginError({ message: "Timed out after 30 seconds" })
  })

/**
 * Takes one plugin from specifier to imported module. Each step is tagged with its stage, which
 * `report` passes on and `deservesRetry` checks.
 */
const load = Effect.fnUntraced(function* (
  { spec: item }: PluginOrigin,
  kind: PluginKind
): Effect.fn.Return<LoadedPlugin, LoadFailure, Npm> {
  const spec = pluginSpecifier(item)
  const target = yield* atStage("install", resolvePluginTarget(spec))
  const pluginEntry = yield* atStage("entry", createPluginEntry(spec, target, kind))
  const { entry, source, pkg } = pluginEntry
  if (entry === undefined) {
    return yield* atStage(
      "missing",
      new PluginError({ message: `Plugin ${spec} does not expose a ${kind} entrypoint` })
    )
  }
  // Only packages are compared with the server's version; a plugin given as a path goes straight
  // to the import.
  if (source === "package") yield* atStage("compatibility", checkPluginCompatibility(pkg, version))
  const mod = yield* atStage("load", Effect.tryPromise({ try: () => importModule(entry), catch: pluginError }))
  return { ...pluginEntry, options: pluginOptions(item), mod }
})

/**
 * The timeout covers a single step, so a plugin with several slow steps can take longer than 30
 * seconds in total.
 */
const atStage = <A, R>(stage: LoadFailure["stage"], step: Effect.Effect<A, PluginError, R>) =>
  Effect.mapError(withPluginTimeout(step), (error): LoadFailure => ({ stage, error }))

const resolvePluginTarget = Effect.fnUntraced(function* (spec: string) {
  if (pluginSource(spec) === "file") return yield* resolvePathPluginTarget(spec)
  const npm = yield* Npm
  return (yield* Effect.mapError(npm.add(spec), pluginError)).directory
})

/**
 * Recognises the error by its text, so the message in `resolvePathPluginTarget` must keep
 * containing `incompleteDirectory`. Such a plugin failed before its import, so the second attempt
 * starts afresh.
 */
const deservesRetry = ({ spec }: PluginOrigin, { stage, error }: LoadFailure) =>
  stage === "install" && pluginSource(pluginSpecifier(spec)) === "file" && error.message.includes(incompleteDirectory)
