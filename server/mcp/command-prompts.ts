// Hands the prompts of the MCP servers to the command registry.

import { Effect, Layer } from "effect"
import { CommandTemplateError, McpPrompts } from "#server/config/command/command.ts"
import { MCP } from "#server/mcp/mcp.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export const promptsForCommands = LayerNode.make({
  service: McpPrompts,
  layer: Layer.effect(McpPrompts, Effect.gen(make)),
  dependencies: [MCP.node]
})

function* make() {
  const mcp = yield* MCP
  return McpPrompts.of({
    list: Effect.fnUntraced(function* () {
      const isCurrent = yield* mcp.unchanged()
      return { prompts: yield* mcp.prompts(), isCurrent }
    }),
    messages: Effect.fnUntraced(function* ({ client, name }, args) {
      const prompt = yield* mcp.getPrompt(client, name, args)
      if (prompt !== undefined) return prompt.messages
      return yield* new CommandTemplateError({ message: `MCP server "${client}" did not give its prompt "${name}"` })
    })
  })
}
