import { Context, Effect, Layer } from "effect"
import { type LocalTools } from "#server/llm/tool-runtime.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export interface ServerInstructions {
  readonly name: string
  readonly instructions: string
  /** Names of the server's tools. */
  readonly tools: ReadonlyArray<string>
}

/** Outside tools. There are none yet. */
export class MCP extends Context.Service<
  MCP,
  {
    readonly tools: () => Effect.Effect<LocalTools>
    readonly instructions: () => Effect.Effect<ReadonlyArray<ServerInstructions>>
  }
>()("@kestrune/MCP") {
  static readonly layer = Layer.succeed(MCP, {
    tools: () => Effect.succeed({}),
    instructions: () => Effect.succeed([])
  })
  static readonly node = LayerNode.make({ service: MCP, layer: MCP.layer })
}
