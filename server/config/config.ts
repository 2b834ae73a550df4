// The merged configuration of a directory instance.

import { Context, Effect } from "effect"
import { type ConfigError } from "#server/config/error.ts"
import { type ConfigInfo } from "#server/config/schema.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class Config extends Context.Service<
  Config,
  {
    /** Read once per instance. A configuration that cannot be read is a defect that carries its `ConfigError`. */
    readonly get: () => Effect.Effect<ConfigInfo>
    readonly getGlobal: () => Effect.Effect<ConfigInfo>
    /** The folders in which configuration, agents and tools are looked up. */
    readonly directories: () => Effect.Effect<ReadonlyArray<string>>
    /** Merges into "config.json" of the instance's directory; takes effect with the next instance. */
    readonly update: (config: ConfigInfo) => Effect.Effect<void, ConfigError>
    readonly updateGlobal: (
      config: ConfigInfo
    ) => Effect.Effect<{ readonly info: ConfigInfo; readonly changed: boolean }, ConfigError>
    readonly invalidate: () => Effect.Effect<void>
  }
>()("@kestrune/Config") {
  static readonly node = LayerNode.unbound(Config)
}
