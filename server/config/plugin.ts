import { Context, Effect } from "effect"
import { LayerNode } from "#server/runtime/layer-node.ts"

/** Plugins. There are none yet, so every hook gives back what it was given. */
export class Plugin extends Context.Service<
  Plugin,
  {
    /** Lets every plugin see the input and change the output. */
    readonly trigger: <Output>(hook: string, input: unknown, output: Output) => Effect.Effect<Output>
  }
>()("@kestrune/Plugin") {
  static readonly node = LayerNode.unbound(Plugin)
}
