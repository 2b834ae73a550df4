// Fills the registries of a location with the server's own plugins as soon as the location is opened.

import { Context, Effect, Layer, Scope } from "effect"
import { ConfigV2 } from "#server/config/location/config.ts"
import { Npm } from "#server/config/npm/npm.ts"
import { builtInAgentsPlugin, configuredAgentsPlugin } from "#server/config/v2/plugin/agents.ts"
import { builtInSkillPlugin } from "#server/config/v2/plugin/built-in-skill.ts"
import { builtInCommandsPlugin, configuredCommandsPlugin } from "#server/config/v2/plugin/commands.ts"
import { externalPluginsPlugin } from "#server/config/v2/plugin/external.ts"
import type { PluginHost } from "#server/config/v2/plugin/host.ts"
import { PluginV2 } from "#server/config/v2/plugin/plugin.ts"
import { CatalogPlugins } from "#server/config/v2/plugin/provider-host.ts"
import { configuredReferencesPlugin } from "#server/config/v2/plugin/references.ts"
import { configuredSkillsPlugin } from "#server/config/v2/plugin/skills.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { batch } from "#server/runtime/registry/state.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"

type Services = ConfigV2 | FSUtil | Location | Npm | RuntimeFlags

interface InternalPlugin {
  readonly id: string
  readonly effect: (host: PluginHost) => Effect.Effect<unknown, unknown, Services | Scope.Scope>
}

/** Later plugins override the entries of earlier ones. */
const internalPlugins: readonly InternalPlugin[] = [
  configuredReferencesPlugin,
  builtInAgentsPlugin,
  builtInCommandsPlugin,
  builtInSkillPlugin,
  configuredAgentsPlugin,
  configuredCommandsPlugin,
  configuredSkillsPlugin
]

export const pluginInternal = LayerNode.makeLocationNode({
  name: "plugin-internal",
  layer: Layer.effectDiscard(Effect.suspend(() => Effect.forkScoped(loadInternalPlugins))),
  dependencies: [
    CatalogPlugins.node,
    ConfigV2.node,
    FSUtil.node,
    Location.node,
    Npm.node,
    PluginV2.node,
    RuntimeFlags.node
  ]
})

/**
 * Loads all plugins in one batch, so that the registries are built only once. If a plugin fails, only its own entries
 * are missing.
 */
const loadInternalPlugins = Effect.gen(function* () {
  const plugins = yield* PluginV2
  const { plugins: catalogPlugins } = yield* CatalogPlugins
  // Each plugin gets its own scope.
  const services = Context.omit(Scope.Scope)(yield* Effect.context<Services | Scope.Scope>())
  const add = ({ id, effect }: InternalPlugin) =>
    Effect.catchCause(plugins.add({ id, effect: (host) => Effect.provideContext(effect(host), services) }), (cause) =>
      Effect.logError("an internal plugin has failed", { plugin: id }, cause)
    )
  yield* batch(Effect.forEach([...internalPlugins, ...catalogPlugins, externalPluginsPlugin], add, { discard: true }))
}).pipe(
  Effect.catchCause((cause) => Effect.logError("the registries of a location are incomplete", cause)),
  Effect.withSpan("PluginInternal.boot")
)

/** Waits for the last internal plugin, and so for the entries of all. */
export const waitForInternalPlugins = PluginV2.use((plugins) => Effect.ignore(plugins.wait(externalPluginsPlugin.id)))
