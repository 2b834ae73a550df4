// The tools that one step of a turn may use.

import { Context, Effect } from "effect"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { type Tool } from "#server/tool/tool.ts"

export class ToolRegistry extends Context.Service<
  ToolRegistry,
  {
    readonly tools: (input: {
      readonly providerID: string
      readonly modelID: string
    }) => Effect.Effect<ReadonlyArray<Tool>>
    /** For the files that a user attaches to a prompt. */
    readonly read: () => Effect.Effect<Tool>
  }
>()("@kestrune/ToolRegistry") {
  static readonly node = LayerNode.unbound(ToolRegistry)
}
