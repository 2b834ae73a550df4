import { Context, Effect, Layer } from "effect"
import { LayerNode } from "#server/runtime/layer-node.ts"

/** Code formatters. There are none yet. */
export class Formatters extends Context.Service<
  Formatters,
  {
    /** Runs the formatter of the file's kind; tells whether the file was rewritten. */
    readonly file: (path: string) => Effect.Effect<boolean>
  }
>()("@kestrune/Formatters") {
  static readonly layer = Layer.succeed(Formatters, { file: () => Effect.succeed(false) })
  static readonly node = LayerNode.make({ service: Formatters, layer: Formatters.layer })
}
