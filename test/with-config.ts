/*
 * Runs an Effect with the services of one node, built around a mocked Config that returns the
 * given configuration. The first call takes the node and the configuration, the second the
 * operation, whose services and current instance are then provided.
 */
import { Effect, Layer } from "effect"
import type { ConfigInfo } from "#common/records/config/config.ts"
import { Config } from "#server/config/config.ts"
import { InstanceRef } from "#server/runtime/instance/instance.ts"
import { LayerNode, type Replacement } from "#server/runtime/layer-node.ts"
import { projectIn } from "#test/instance.ts"

/** Runs an operation with a service, inside an instance that has this configuration. */
export const withConfig =
  <Provides>(node: LayerNode<Provides>, config: ConfigInfo, ...replacements: readonly Replacement[]) =>
  <A, E>(operation: Effect.Effect<A, E, Provides>) => {
    // A method of Config that isn't listed here fails when it is called.
    const layer = Layer.mock(Config, {
      get: () => Effect.succeed(config),
      getWithoutFolder: () => Effect.undefined,
      directories: () => Effect.succeed([]),
      pluginOrigins: () => Effect.succeed([]),
      unsetVariables: () => Effect.succeed([])
    })
    const services = LayerNode.compile(node, [
      [Config.node, LayerNode.make({ service: Config, layer })],
      ...replacements
    ])
    // The instance's scope closes when the operation ends, also after a failure.
    return Effect.scopedWith((scope) => {
      const instance = { directory: "/论文", worktree: "/论文", project: projectIn("/论文"), scope }
      return Effect.provideService(operation, InstanceRef, instance).pipe(Effect.provide(services))
    })
  }
