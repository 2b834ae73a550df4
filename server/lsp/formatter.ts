import { Context, Effect } from "effect"
import { LayerNode } from "#server/runtime/layer-node.ts"

/** Code formatters. There are none yet. */
export class Formatters extends Context.Service<
  Formatters,
  {
    /** Runs the formatter of the file's kind; tells whether the file was rewritten. */
    readonly file: (path: string) => Effect.Effect<boolean>
  }
>()("@kestrune/Formatters") {
  static readonly node = LayerNode.unbound(Formatters)
}
