// The merged configuration of a directory instance.

import { dirname } from "node:path"
import { Context, Duration, Effect, Exit, Layer } from "effect"
import { type ConfigInfo } from "#common/config/config.ts"
import { Event } from "#common/event.ts"
import { type ConfigError, ConfigInvalidError } from "#server/config/error.ts"
import { patchText } from "#server/config/jsonc.ts"
import { fileForUpdates, load, loadGlobal } from "#server/config/load.ts"
import { mainFile } from "#server/config/paths.ts"
import { loadText, readConfigFile } from "#server/config/source.ts"
import { Flock } from "#server/runtime/directory-lock.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { FSUtil } from "#server/runtime/file-util.ts"
import { Path } from "#server/runtime/global.ts"
import { currentInstance, perInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export interface Update {
  /** What the file says now. */
  readonly info: ConfigInfo
  readonly changed: boolean
}

export class Config extends Context.Service<
  Config,
  {
    /** Read once per instance. A configuration that cannot be read is a defect that carries its `ConfigError`. */
    readonly get: () => Effect.Effect<ConfigInfo>
    readonly getGlobal: () => Effect.Effect<ConfigInfo>
    /** Merges into "config.json" of the instance's directory; takes effect with the next instance. */
    readonly update: (config: ConfigInfo) => Effect.Effect<void, ConfigError>
    readonly updateGlobal: (config: ConfigInfo) => Effect.Effect<Update, ConfigError>
  }
>()("@kestrune/Config") {
  static readonly layer = Layer.effect(Config, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: Config,
    layer: Config.layer,
    dependencies: [FSUtil.node, EventV2Bridge.node]
  })
}

function* make() {
  const fs = yield* FSUtil
  const events = yield* EventV2Bridge

  const [getGlobal, invalidate] = yield* loadGlobal.pipe(
    Effect.provideService(FSUtil, fs),
    Effect.cachedInvalidateWithTTL((exit) => (Exit.isSuccess(exit) ? Duration.infinity : Duration.zero))
  )

  const merged = yield* perInstance(
    Effect.gen(function* () {
      // Somebody may have edited the file by hand.
      yield* invalidate
      return yield* load(yield* currentInstance, yield* getGlobal)
    })
  )

  const write: (path: string, config: ConfigInfo) => Effect.Effect<Update, ConfigError> = Effect.fnUntraced(
    function* (path, config) {
      const text = (yield* readConfigFile(path)) ?? "{}"
      const source = { path, directory: dirname(path) }
      // Chinese comments in an older encoding would be lost.
      if (text.includes("\uFFFD")) {
        return yield* Effect.fail(new ConfigInvalidError({ path, message: "The file is no UTF-8 text" }))
      }
      // A file with a mistake in it stays as it is.
      yield* loadText(text, source)
      const patched = patchText(text, config, path.endsWith(".jsonc"))
      const info = yield* loadText(patched, source)
      if (patched === text) return { info, changed: false }
      // The user may have saved the file in her editor meanwhile.
      if (((yield* readConfigFile(path)) ?? "{}") !== text) return yield* write(path, config)
      // The user's own settings may hold keys; those of a project can be for several people.
      const isOwn = source.directory === Path.config
      yield* Effect.orDie(fs.writeWithDirs(path, patched, isOwn ? { mode: 0o600 } : {}))
      return { info, changed: true }
    },
    Effect.provideService(FSUtil, fs)
  )

  const announce = Effect.forEach([Event.ConfigUpdated, Event.AgentUpdated, Event.CommandUpdated], (event) =>
    events.publish(event, {})
  )

  const update = Effect.fn("Config.update")(function* (config: ConfigInfo) {
    const { directory } = yield* currentInstance
    const path = yield* Effect.provideService(fileForUpdates(directory), FSUtil, fs)
    const { changed } = yield* locked(path, write(path, config))
    if (changed) yield* announce
  })

  const updateGlobal = Effect.fn("Config.updateGlobal")(function* (config: ConfigInfo) {
    const path = yield* Effect.provideService(mainFile(Path.config), FSUtil, fs)
    const result = yield* locked(path, write(path, config))
    yield* invalidate
    if (result.changed) yield* announce
    return result
  })

  return Config.of({
    get: () => Effect.orDie(merged),
    getGlobal: () => Effect.orDie(getGlobal),
    update,
    updateGlobal
  })
}

/** Several servers may change the same file. */
const locked = <A>(path: string, change: Effect.Effect<A, ConfigError>) =>
  Effect.catchTag(Flock.withLock(path, change), "FlockError", Effect.die)
