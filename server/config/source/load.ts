// Loads all sources of a folder's configuration and merges them by precedence.

import { basename, join, resolve } from "node:path"
import { Effect } from "effect"
import { recordOf } from "#common/json.ts"
import type { ConfigInfo } from "#common/records/config/config.ts"
import { Auth } from "#server/config/auth.ts"
import { ConfigInvalidError } from "#server/config/error.ts"
import {
  directories,
  groupByOwner,
  isOwnFile,
  managedConfigDir,
  projectFiles,
  settingsFilesOf,
  withoutProject
} from "#server/config/paths.ts"
import { deduplicatePluginOrigins, resolvePluginSpec } from "#server/config/plugin/specifier.ts"
import { loadConsole } from "#server/config/source/console.ts"
import { loadFolder } from "#server/config/source/folder.ts"
import { readManagedPreferences } from "#server/config/source/managed.ts"
import { mergeConfigs } from "#server/config/source/merge.ts"
import { fileForUpdates } from "#server/config/source/project-file.ts"
import { loadRemote, organisationsOf } from "#server/config/source/remote.ts"
import { loadFile, loadText, type Source } from "#server/config/source/source.ts"
import { dropOverridden } from "#server/config/text/filled-settings.ts"
import type { ConfigSource } from "#server/config/text/placeholder.ts"
import { reviewFolder } from "#server/config/trust/review.ts"
import { Trust } from "#server/config/trust/trust.ts"
import { withoutUserOnly } from "#server/config/trust/withhold.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Flag } from "#server/runtime/flag.ts"
import { Path } from "#server/runtime/global.ts"
import type { Instance } from "#server/runtime/instance/instance.ts"

/**
 * Reads the sources in order of precedence, logs what was ignored or left unset, and merges them.
 * The same ordered list then answers later questions, such as which source a setting comes from,
 * so its order must not change in between.
 */
export const loadConfig = Effect.fn("Config.load")(function* (instance: Pick<Instance, "directory" | "worktree">) {
  const folders = yield* directories(instance)
  const console = yield* loadConsole
  const { sources, projectSources, trust } = yield* readSources(instance, folders, console.sources)
  for (const { path, ignored = [] } of sources) {
    for (const setting of ignored) yield* Effect.logWarning("setting ignored", { path, ...setting })
  }
  const { config, filled, pluginOrigins } = yield* mergeSources(sources)
  // `includes` compares by reference. `readSources` must therefore return the same objects in both
  // lists, since a copied source would no longer be recognised as one of the project's.
  const isUntrusted = (source: Source) => !trust.isAgreed && projectSources.includes(source) && !isOwnFile(source.path)
  const ownSources = sources.filter((source) => !isUntrusted(source))
  const hasUntrustedRules = sources.some((source) => isUntrusted(source) && ruleKeys.some((key) => key in source.info))
  // The trust service is asked just when an untrusted source contains one of `ruleKeys`. If the
  // result is true, the sources are merged a second time without the untrusted ones, to give
  // `ownConfig`.
  const isLimited = hasUntrustedRules && !(yield* Trust.use((trust) => trust.isTrusted(instance.directory)))
  // Gives one entry per variable: a setting with two unset variables is reported twice.
  const unsetVariables = filled.flatMap(({ place, source, unset }) =>
    unset.map((variable) => ({ setting: place.map(String), variable, source }))
  )
  for (const { setting, variable, source } of unsetVariables) {
    yield* Effect.logWarning("environment variable not set", { variable, setting: setting.join("."), path: source })
  }
  /** Returns the source whose value of a setting, or of a member of it, applies. */
  const findSource = (setting: keyof ConfigInfo, member?: string) =>
    sources.findLast(({ info: { [setting]: value } }) =>
      member === undefined ? value !== undefined : Object.hasOwn(recordOf(value), member)
    )
  // The source with the highest precedence decides. If the project and a named folder both define
  // the command "deploy", the named folder's applies and the command isn't held. An unknown
  // command isn't held either.
  const isHeldCommand = (name: string) => {
    const source = findSource("command", name)
    return source !== undefined && isUntrusted(source)
  }
  return {
    config,
    consoleState: console.state,
    directories: folders,
    codeFolders: trust.isAgreed ? folders : withoutProject(folders),
    filled,
    isHeldCommand,
    leftOut: sources.flatMap(({ leftOut = [] }) => leftOut),
    ownConfig: isLimited ? (yield* mergeSources(ownSources)).config : undefined,
    pluginOrigins,
    sourceOf: (...setting: Parameters<typeof findSource>) => findSource(...setting)?.path,
    trust,
    unsetVariables
  }
})

/** The settings that can contain permission rules, or choose those of an agent. */
const ruleKeys = ["permission", "tools", "agent", "mode", "default_agent"]

/**
 * `suspend` puts off finding the files until the effect runs, so a later run reads them again. No
 * project, organisation or environment settings take part.
 */
export const loadGlobal = Effect.suspend(() =>
  Effect.flatMap(
    Effect.forEach(settingsFilesOf(Path.config), (path) => loadFile(path)),
    (sources) => mergeSources(sources.flat())
  )
)

/**
 * Lists the sources by ascending precedence: an organisation's defaults, the user's settings, the project's from the
 * outside in, those with which this server was started, and those of an administrator.
 */
const readSources = Effect.fnUntraced(function* (
  instance: Pick<Instance, "directory" | "worktree">,
  folders: readonly string[],
  consoleSources: readonly Source[]
) {
  const { directory } = instance
  const credentials = yield* Auth.use((auth) => auth.all())
  const organisations = organisationsOf(credentials)
  // If two organisations use the same variable name, the token of the later one wins.
  const env = Object.fromEntries(organisations.flatMap(({ env }) => Object.entries(env)))
  const loadFiles = (paths: readonly string[]) => Effect.forEach(paths, (path) => loadFile(path, env))
  const loadFolders = (paths: readonly string[]) => Effect.forEach(paths, (path) => loadFolder(path, env))
  // An unset or empty text gives no source. Otherwise the name passed as `path` identifies the
  // source in errors and logs, although there may be no such file.
  const loadSetting = (path: string, written?: string) =>
    Effect.forEach(written ? [written] : [], (written) => loadText(written, { path, directory, env }))

  const { ownFolders, namedFolders } = groupByOwner(folders)
  // The review must come before `readProject`, which needs its result to decide how the project's
  // files are loaded.
  const trust = yield* reviewFolder(instance)
  const preferences = yield* readManagedPreferences()
  // The requests run at the same time, but `forEach` returns their results in the order of the
  // organisations. Precedence therefore doesn't depend on which server answers first.
  const lowerSources: readonly Source[] = [
    yield* Effect.forEach(organisations, loadRemote, { concurrency: "unbounded" }),
    consoleSources,
    yield* loadFolders(ownFolders)
  ].flat(2)
  // The root is passed just when the user hasn't agreed, because its presence is what marks the
  // project as untrusted in the functions below.
  const projectSources = yield* readProject(instance, folders, {
    env,
    ...(!trust.isAgreed && { untrustedRoot: trust.folder.root })
  })
  // Later entries win, so the managed files and preferences override the flags, and these override
  // the named file. A `KESTRUNE_PERMISSION` of {"bash": "deny"} is wrapped to {"permission":
  // {"bash": "deny"}} before it is parsed like other settings.
  const higherSources: readonly Source[] = [
    yield* loadFiles(yield* findNamedFile),
    yield* loadFolders(namedFolders),
    yield* loadSetting("KESTRUNE_CONFIG_CONTENT", Flag.KESTRUNE_CONFIG_CONTENT),
    yield* loadSetting(
      "KESTRUNE_PERMISSION",
      Flag.KESTRUNE_PERMISSION && `{"permission": ${Flag.KESTRUNE_PERMISSION}}`
    ),
    { path: "environment", directory, info: settingsFromFlags() },
    yield* loadFiles(settingsFilesOf(managedConfigDir())),
    preferences === undefined ? [] : yield* loadSetting(preferences.source, preferences.text)
  ].flat(2)
  const sources = [...lowerSources, ...projectSources, ...higherSources]
  // A file that is found twice only counts at its first position.
  const isFirst = (source: Source, index: number) => !sources.slice(0, index).some((other) => isSameFile(source, other))
  return { sources: sources.filter(isFirst), projectSources, trust }
})

interface ProjectOptions {
  readonly env: ConfigSource["env"]
  /** The root of the project if the user hasn't agreed to its settings. */
  readonly untrustedRoot?: string
}

/** Loads the settings of the open folder and of its parents within the project. */
const readProject = Effect.fnUntraced(function* (
  instance: Pick<Instance, "directory" | "worktree">,
  folders: readonly string[],
  { env, untrustedRoot }: ProjectOptions
) {
  // Leaves before any lookup, so neither the project's files nor its folders are read.
  if (Flag.KESTRUNE_DISABLE_PROJECT_CONFIG) return []
  const loadFiles = (paths: readonly string[]) =>
    Effect.forEach(paths, (path) => loadFile(path, env, untrustedRoot !== undefined && !isOwnFile(path)))
  // The levels are the group, the path and the sources of that path, which is why `flat(2)` below
  // yields a plain list. The order within it is also the precedence.
  const sources: readonly (readonly (readonly Source[])[])[] = [
    yield* loadFiles(yield* projectFiles(instance)),
    yield* Effect.forEach(groupByOwner(folders).project, (path) => loadFolder(path, env, untrustedRoot)),
    yield* loadFiles([yield* fileForUpdates(instance.directory)])
  ]
  // Settings reserved for the user are removed from the project's sources even if the user agreed
  // to the project. Files of the user's own keep them.
  return sources
    .flat(2)
    .map((source) => (isOwnFile(source.path) ? source : { ...source, info: withoutUserOnly(source.info) }))
})

/**
 * Equal paths alone aren't enough. Both documents that `loadRemote` finds carry the address of the
 * organisation as their path, and both must be kept, so just paths ending in .json or .jsonc are
 * compared.
 */
const isSameFile = (one: Source, other: Source) => one.path === other.path && /\.jsonc?$/.test(one.path)

const findNamedFile = Effect.gen(function* () {
  if (!Flag.KESTRUNE_CONFIG) return []
  const fs = yield* FSUtil
  // A relative path is resolved against the working directory of the process, not against the open
  // folder.
  const path = resolve(Flag.KESTRUNE_CONFIG)
  // A missing file is an error here, unlike for the usual locations, because the user named it
  // explicitly.
  if (yield* fs.existsSafe(path)) return [path]
  return yield* Effect.fail(new ConfigInvalidError({ path, message: "KESTRUNE_CONFIG names a file that isn't there" }))
})

/**
 * The flags can just switch something off. With `noAuto` alone the result is { compaction: { auto:
 * false } }, and without flags it is empty, so lower settings stay as they are.
 */
function settingsFromFlags(): ConfigInfo {
  const { KESTRUNE_DISABLE_AUTOCOMPACT: noAuto, KESTRUNE_DISABLE_PRUNE: noPrune } = Flag
  return noAuto || noPrune ? { compaction: { ...(noAuto && { auto: false }), ...(noPrune && { prune: false }) } } : {}
}

/** Merges the sources. Plugins of all sources are kept, and their paths are resolved against their source. */
const mergeSources = Effect.fnUntraced(function* (sources: readonly Source[]) {
  // The base is built from the directory and the last part of the path, because the path may be a
  // web address or a variable name. For a folder source "/p/conf" it is "/p/conf/conf", whose
  // parent is still the folder itself.
  const pluginLists = yield* Effect.forEach(sources, ({ path, directory, info }) =>
    Effect.forEach(info.plugin ?? [], (item) =>
      Effect.map(resolvePluginSpec(item, join(directory, basename(path))), (spec) => ({ spec, source: path }))
    )
  )
  const pluginOrigins = yield* deduplicatePluginOrigins(pluginLists.flat())
  // Goes from the lowest to the highest source, so each later one overrides those before it. No
  // sources give an empty configuration.
  const merged = sources.map(({ info }) => info).reduce(mergeConfigs, {})
  // `mergeConfigs` replaces the plugin list, so `merged` has just that of the highest source that
  // sets one. It is exchanged here for the deduplicated list from all sources.
  const config: ConfigInfo = { ...merged, ...(merged.plugin && { plugin: pluginOrigins.map(({ spec }) => spec) }) }
  const filled = sources.flatMap(({ filled = [] }) => filled)
  return { config, pluginOrigins, filled: dropOverridden(config, filled) }
})
