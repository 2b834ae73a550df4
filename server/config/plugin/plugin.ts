// Loads the plugins of an open folder, and runs their hooks.

import { fileURLToPath } from "node:url"
import { Context, Effect, Layer } from "effect"
import { isRecord } from "#common/json.ts"
import { Event } from "#common/records/event.ts"
import { NamedError } from "#common/records/named-error.ts"
import { Config } from "#server/config/config.ts"
import { ConfigInvalidError } from "#server/config/error.ts"
import { Npm } from "#server/config/npm/npm.ts"
import { makePluginClient } from "#server/config/plugin/client.ts"
import { applyDraft, draftOf } from "#server/config/plugin/draft.ts"
import type { Hooks, PluginInput, Triggers } from "#server/config/plugin/hooks.ts"
import { type LoadedPlugin, PluginLoader, withPluginTimeout } from "#server/config/plugin/loader.ts"
import { serverPlugins } from "#server/config/plugin/module.ts"
import { type PluginError, pluginError } from "#server/config/plugin/specifier.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { currentInstance, perInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { OwnServer } from "#server/runtime/own-server.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"

export class Plugin extends Context.Service<
  Plugin,
  {
    /**
     * Loads the configured plugins and lets them change the configuration. If one fails, only its own hooks are
     * missing.
     */
    readonly init: () => Effect.Effect<void>
    /** Returns the hooks in the order of the configuration. */
    readonly list: () => Effect.Effect<readonly Hooks[]>
    /** The errors of plugins that could not be loaded or started. */
    readonly leftOut: () => Effect.Effect<readonly ConfigInvalidError[]>
    /**
     * Runs the handlers of all plugins one after the other, and returns the changed output. Handlers get copies: the
     * given records don't change, and unchanged parts of the result are the same objects. An error in a handler is a
     * defect, and stops the others.
     */
    readonly trigger: <Name extends keyof Triggers, Output extends Triggers[Name]["output"]>(
      name: Name,
      input: Triggers[Name]["input"],
      output: Output
    ) => Effect.Effect<Output>
  }
>()("@kestrune/Plugin") {
  static readonly layer = Layer.effect(Plugin, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: Plugin,
    layer: Plugin.layer,
    dependencies: [Config.node, EventV2Bridge.node, Npm.node, RuntimeFlags.node]
  })
}

function* make() {
  const config = yield* Config
  const events = yield* EventV2Bridge
  const flags = yield* RuntimeFlags

  const state = yield* perInstance(
    Effect.gen(function* () {
      const leftOut: ConfigInvalidError[] = []
      const items = flags.pure ? [] : yield* config.pluginOrigins()
      if (items.length === 0) return { hooks: [], leftOut }
      const report = Effect.fnUntraced(function* (spec: string, stage: string, { message }: PluginError) {
        leftOut.push(new ConfigInvalidError({ path: spec.startsWith("file://") ? fileURLToPath(spec) : spec, message }))
        yield* Effect.logError("failed to load plugin", { plugin: spec, stage, error: message })
        const error = new NamedError.Unknown({ message: `Failed to load plugin ${spec}: ${message}` })
        yield* events.publish(Event.SessionError, { error: error.toObject() })
      })

      // A plugin may import packages that are just being installed.
      const wait = Effect.ignore(withPluginTimeout(config.waitForDependencies()), { log: "Warn" })
      yield* wait
      const modules = yield* PluginLoader.loadExternal({
        items,
        kind: "server",
        wait,
        report: (spec, { stage, error }) => report(spec, stage, error)
      })

      const { directory, worktree, project } = yield* currentInstance
      const { client, runAtStart } = makePluginClient(directory)
      const input: PluginInput = { client, directory, worktree, project: draftOf(project), serverUrl: OwnServer.url() }
      const runPluginCode = <A>(code: () => A | Promise<A>) =>
        withPluginTimeout(Effect.tryPromise({ try: () => runAtStart(code), catch: pluginError }))

      const startedPlugins: { readonly spec: string; readonly hooks: Hooks }[] = []
      /** Starts the plugins of a module one after the other. If one fails, those before it are kept. */
      const applyPlugin = Effect.fnUntraced(function* (module: LoadedPlugin) {
        for (const start of yield* runPluginCode(() => serverPlugins(module))) {
          const hooks = yield* runPluginCode(() => start(input, module.options))
          if (isRecord(hooks)) startedPlugins.push({ spec: module.spec, hooks })
        }
      })
      for (const module of modules) {
        yield* Effect.catch(applyPlugin(module), (error) => report(module.spec, "start", error))
      }
      const settings = yield* config.get()
      for (const { spec, hooks } of startedPlugins) {
        const configure = runPluginCode(() => hooks.config?.(settings))
        yield* Effect.catch(configure, (error) => report(spec, "config", error))
      }
      return { hooks: startedPlugins.map(({ hooks }) => hooks), leftOut }
    }).pipe(Effect.withSpan("Plugin.init"))
  )
  const loadedHooks = Effect.map(state, ({ hooks }) => hooks)

  return Plugin.of({
    init: () => Effect.asVoid(loadedHooks),
    list: () => loadedHooks,
    leftOut: () => Effect.map(state, ({ leftOut }) => leftOut),
    trigger: (name, input, output) =>
      Effect.flatMap(loadedHooks, (all) => {
        const hooksWithHandler = all.filter((hooks) => typeof hooks[name] === "function")
        if (hooksWithHandler.length === 0) return Effect.succeed(output)
        return Effect.promise(async (signal) => {
          const [inputDraft, outputDraft] = draftOf([input, output] as const)
          for (const hooks of hooksWithHandler)
            if (!signal.aborted) await Reflect.apply(hooks[name]!, hooks, [inputDraft, outputDraft])
          return applyDraft(output, outputDraft)
        })
      })
  })
}
