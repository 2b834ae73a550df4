// The merged configuration of a directory instance.

import { Context, Duration, Effect, Exit, Fiber, Layer, Record, Schema } from "effect"
import type { ConfigInfo } from "#common/config/config.ts"
import { type ConfigPatch, splitPatch } from "#common/config/patch.ts"
import type { ConsoleState } from "#common/console.ts"
import { Event } from "#common/event.ts"
import type { FolderTrust } from "#common/trust.ts"
import { Account } from "#server/config/account/account.ts"
import { Auth } from "#server/config/auth.ts"
import { type ConfigError, ConfigInvalidError } from "#server/config/error.ts"
import { createConfigDependencyInstaller } from "#server/config/npm/dependencies.ts"
import { Npm } from "#server/config/npm/npm.ts"
import { filesOf, mainFile } from "#server/config/paths.ts"
import type { PluginOrigin } from "#server/config/plugin/specifier.ts"
import { load, loadGlobal } from "#server/config/source/load.ts"
import { fileForUpdates, isModelName } from "#server/config/source/project-file.ts"
import { changeFile } from "#server/config/source/write.ts"
import { asWritten } from "#server/config/text/as-written.ts"
import { patchText, removeMember } from "#server/config/text/jsonc.ts"
import { programId, type ProgramKind, programKinds } from "#server/config/trust/agreement.ts"
import type { Held } from "#server/config/trust/held.ts"
import { agreeToOwn, reviewFolder, toFolderTrust } from "#server/config/trust/review.ts"
import { Trust } from "#server/config/trust/trust.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Flag } from "#server/runtime/flag.ts"
import { Path } from "#server/runtime/global.ts"
import { currentInstance, perInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { AppProcess } from "#server/runtime/process/child-process.ts"

export interface Update {
  /** What the file says now, in the form of `getPublic`. */
  readonly info: ConfigInfo
  readonly changed: boolean
}

/** An {env:NAME} that came to nothing. */
interface UnsetVariable {
  /** The keys that lead to the setting, such as "provider", "lab", "options", "apiKey". */
  readonly setting: readonly string[]
  readonly variable: string
  /** The file or text that has the placeholder. */
  readonly source: string
}

interface HeldProgram extends Held {
  readonly kind: ProgramKind
}

export class TrustChangedError extends Schema.TaggedError<TrustChangedError>()("TrustChangedError", {}) {
  override get message() {
    return "The folder's settings have changed since they were shown"
  }
}

export class Config extends Context.Service<
  Config,
  {
    /**
     * Read once per instance, and shared with no other: plugins change it in place. A configuration that cannot be read
     * is a defect that carries its error.
     */
    readonly get: () => Effect.Effect<ConfigInfo>
    /** For clients: plain data, with the placeholders as they were written wherever they can stand for a key. */
    readonly getPublic: () => Effect.Effect<ConfigInfo>
    /** The user's own files alone, in the form of `getPublic`. */
    readonly getGlobal: () => Effect.Effect<ConfigInfo>
    readonly getConsoleState: () => Effect.Effect<ConsoleState>
    /** The folders that may hold agents, commands, skills, tools and plugins; `byRank` orders them. */
    readonly directories: () => Effect.Effect<readonly string[]>
    /** Those of them whose tools and packages may be used. */
    readonly codeFolders: () => Effect.Effect<readonly string[]>
    /** Whether the user has agreed to all that the project's settings would run, allow or send. */
    readonly isAgreed: () => Effect.Effect<boolean>
    /**
     * Whether the user's language servers or formatters may run what the folder brings for them. Those that are named, each
     * with a file that would be run, else wait for her agreement beside the folder's settings.
     */
    readonly mayRun: (kind: ProgramKind, found?: ReadonlyMap<string, string>) => Effect.Effect<boolean>
    /** Whether a command came with the folder, and its text may bring no file from elsewhere along yet. */
    readonly isHeldCommand: (name: string) => Effect.Effect<boolean>
    /** How many of the folder's settings have no effect in this instance. */
    readonly heldBack: () => Effect.Effect<number>
    /** What the folder's settings would run, allow or send, and do not yet. */
    readonly trust: () => Effect.Effect<FolderTrust>
    /** Counts for the state that the fingerprint names, from the next instance on. */
    readonly agree: (fingerprint: string) => Effect.Effect<void, TrustChangedError>
    /** Each plugin once, paths as file URLs, with the file or text that names it. */
    readonly pluginOrigins: () => Effect.Effect<readonly (PluginOrigin & { readonly source: string })[]>
    readonly unsetVariables: () => Effect.Effect<readonly UnsetVariable[]>
    /** Until the packages that the folders' manifests name are installed, or have failed to. */
    readonly waitForDependencies: () => Effect.Effect<void>
    /** Merges into "config.json" of the instance's directory; takes effect with the next instance. */
    readonly update: (config: ConfigInfo) => Effect.Effect<void, ConfigError>
    readonly updateGlobal: (patch: ConfigPatch) => Effect.Effect<Update, ConfigError>
    /** The next `getGlobal` reads the files again. */
    readonly invalidate: () => Effect.Effect<void>
  }
>()("@kestrune/Config") {
  static readonly layer = Layer.effect(Config, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: Config,
    layer: Config.layer,
    dependencies: [Account.node, AppProcess.node, Auth.node, EventV2Bridge.node, FSUtil.node, Npm.node, Trust.node]
  })
}

/** `autoshare` is the older name of the setting. */
export const shareModeOf = ({ share, autoshare }: ConfigInfo) => share ?? (autoshare ? "auto" : undefined)

function* make() {
  const fs = yield* FSUtil
  const events = yield* EventV2Bridge
  const installDependencies = yield* createConfigDependencyInstaller
  const trust = yield* Trust
  const withFiles = Effect.provideService(FSUtil, fs)
  const review = Effect.flatMap(currentInstance, reviewFolder).pipe(Effect.provideService(Trust, trust), withFiles)

  const [getGlobal, invalidate] = yield* loadGlobal.pipe(
    Effect.map(({ config, filled }) => asWritten(config, filled)),
    withFiles,
    Effect.cachedInvalidateWithTTL((exit) => (Exit.isSuccess(exit) ? Duration.infinity : Duration.zero))
  )

  const state = yield* perInstance(
    Effect.gen(function* () {
      // Somebody may have edited the files by hand.
      yield* invalidate
      const loaded = yield* load(yield* currentInstance)
      const { isAgreed, settings, folder } = loaded.trust
      if (!isAgreed && settings.length > 0) {
        yield* Effect.logWarning("settings of the folder wait for an agreement", { ...folder, count: settings.length })
      }
      const deps = yield* Effect.forEach(loaded.codeFolders, (folder) => Effect.forkScoped(installDependencies(folder)))
      return { ...loaded, deps, programs: new Map<string, HeldProgram>() }
    }).pipe(Effect.withSpan("Config.state"), Effect.orDie)
  )

  const mayRun = Effect.fn("Config.mayRun")(function* (kind: ProgramKind, found?: ReadonlyMap<string, string>) {
    const {
      trust: { folder },
      programs
    } = yield* state
    const isAgreed = yield* trust.programs(folder)
    if (found === undefined || isAgreed(kind)) return isAgreed(kind)
    const added = [...found].filter(([name]) => !isAgreed(kind, name))
    if (Flag.KESTRUNE_DISABLE_PROJECT_CONFIG || added.length === 0) return added.length === 0
    const known = programs.size
    for (const [name, source] of added) {
      const id = programId(kind, name)
      programs.set(id, { kind, detail: name, source, id, folder: folder.root })
    }
    if (programs.size > known) yield* events.publish(Event.ConfigUpdated, {})
    return false
  })

  /** What the folder's settings, and the user's own tools in it, would run, allow or send. */
  const reviewAll = Effect.gen(function* () {
    const found = yield* review
    // Somebody may have agreed elsewhere.
    const isAgreed = yield* trust.programs(found.folder)
    const programs = [...(yield* state).programs.values()].filter(({ kind, detail }) => !isAgreed(kind, detail))
    return { found, programs }
  })

  const announce = Effect.forEach([Event.ConfigUpdated, Event.AgentUpdated, Event.CommandUpdated], (event) =>
    events.publish(event, {})
  )

  const update = Effect.fn("Config.update")(
    function* (config: ConfigInfo) {
      if (Object.keys(config).length === 0) return
      const path = yield* fileForUpdates((yield* currentInstance).directory)
      // With such a model the file would pass for another program's from now on.
      if (!isModelName(config.model)) {
        const issues = [{ path: ["model"], message: 'Expected "provider/model"' }]
        return yield* Effect.fail(new ConfigInvalidError({ path, issues }))
      }
      const before = yield* review
      const { changed } = yield* changeFile(path, (text) => patchText(text, config, path.endsWith(".jsonc")))
      yield* agreeToOwn(before, path, config, yield* currentInstance)
      if (changed) yield* announce
    },
    withFiles,
    Effect.provideService(Trust, trust)
  )

  const updateGlobal = Effect.fn("Config.updateGlobal")(function* (patch: ConfigPatch) {
    const { set, removed } = splitPatch(patch)
    const remove = (text: string) => removed.reduce(removeMember, text)
    const path = yield* mainFile(Path.config)
    const main = yield* changeFile(path, (text) =>
      Record.isEmptyRecord(set) ? remove(text) : patchText(remove(text), set, path.endsWith(".jsonc"))
    )
    // What the other file says of a removed member would take its place, and its list would add to a new one.
    const replaced = [...removed, ...("disabled_providers" in set ? [["disabled_providers"]] : [])]
    const others = replaced.length === 0 ? [] : filesOf(Path.config).filter((other) => other !== path)
    const rest = yield* Effect.forEach(others, (other) =>
      changeFile(other, (text) => replaced.reduce(removeMember, text))
    )
    const changed = [main, ...rest].some(({ changed }) => changed)
    if (changed) yield* Effect.andThen(invalidate, announce)
    return { info: asWritten(main.source.info, main.source.filled ?? []), changed }
  }, withFiles)

  return Config.of({
    get: () => Effect.map(state, ({ config }) => config),
    getPublic: () => Effect.map(state, ({ config, filled }) => asWritten(config, filled)),
    getGlobal: () => Effect.orDie(getGlobal),
    getConsoleState: () => Effect.map(state, ({ consoleState }) => consoleState),
    directories: () => Effect.map(state, ({ directories }) => directories),
    codeFolders: () => Effect.map(state, ({ codeFolders }) => codeFolders),
    heldBack: () =>
      Effect.map(state, ({ trust, programs }) => (trust.isAgreed ? 0 : trust.settings.length) + programs.size),
    isAgreed: () => Effect.map(state, ({ trust }) => trust.isAgreed),
    mayRun,
    isHeldCommand: (name) => Effect.map(state, ({ isHeldCommand }) => isHeldCommand(name)),
    trust: Effect.fn("Config.trust")(function* () {
      const { found: now, programs } = yield* reviewAll
      // Somebody may have agreed elsewhere since this instance was opened.
      const isInForce = (yield* state).trust.isAgreed || now.settings.length === 0
      return toFolderTrust({ ...now, isAgreed: now.isAgreed && isInForce }, programs)
    }),
    agree: Effect.fn("Config.agree")(function* (fingerprint) {
      const { found, programs } = yield* reviewAll
      if (toFolderTrust(found, programs).fingerprint !== fingerprint) return yield* new TrustChangedError()
      // The folder's settings may switch on what nobody has looked for yet.
      const switchedOn = programKinds.filter((kind) => found.settings.some((setting) => setting.kind === kind))
      const all = switchedOn.map((kind) => ({ id: programId(kind), folder: found.folder.root }))
      yield* trust.agree(found.folder, [...found.settings, ...programs, ...all])
    }),
    pluginOrigins: () => Effect.map(state, ({ pluginOrigins }) => pluginOrigins),
    unsetVariables: () => Effect.map(state, ({ unsetVariables }) => unsetVariables),
    waitForDependencies: Effect.fn("Config.waitForDependencies")(function* () {
      yield* Fiber.awaitAll((yield* state).deps)
    }),
    update,
    updateGlobal,
    invalidate: () => invalidate
  })
}
