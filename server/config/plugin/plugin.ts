import { Context, Effect, Layer } from "effect"
import { LayerNode } from "#server/runtime/layer-node.ts"

/** Plugins. There are none yet, so every hook gives back what it was given. */
export class Plugin extends Context.Service<
  Plugin,
  {
    /** Lets every plugin see the input and change the output. */
    readonly trigger: <Output>(hook: string, input: unknown, output: Output) => Effect.Effect<Output>
  }
>()("@kestrune/Plugin") {
  static readonly layer = Layer.succeed(Plugin, { trigger: (_hook, _input, output) => Effect.succeed(output) })
  static readonly node = LayerNode.make({ service: Plugin, layer: Plugin.layer })
}
