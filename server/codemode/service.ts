// Provides the tool to the registry if code mode is enabled. The rest is loaded only then.

import { Effect, Layer } from "effect"
import { Plugin } from "#server/config/plugin/plugin.ts"
import { MCP } from "#server/mcp/mcp.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"
import { CodeMode } from "#server/tool/code-mode.ts"
import { Truncate } from "#server/tool/truncate.ts"

export const codeMode = LayerNode.make({
  service: CodeMode,
  layer: Layer.effect(CodeMode, Effect.gen(make)),
  dependencies: [MCP.node, Plugin.node, RuntimeFlags.node, Truncate.node]
})

function* make() {
  const { experimentalCodeMode } = yield* RuntimeFlags
  if (!experimentalCodeMode) return undefined
  const { makeExecuteTool } = yield* Effect.promise(() => import("#server/codemode/execute.ts"))
  return yield* makeExecuteTool
}
