// Offers the tools of the connected MCP servers to the agent.

import { Effect, Schema } from "effect"
import { JsonRecord } from "#common/records/json-schema.ts"
import type { McpResult, McpTool } from "#server/mcp/catalog.ts"
import { hasNonAscii } from "#server/mcp/key.ts"
import { MCP } from "#server/mcp/mcp.ts"
import { defineRaw } from "#server/tool/define.ts"
import { convertMcpResult } from "#server/tool/mcp/content.ts"
import { mcpToolPermission, permissionNameOf } from "#server/tool/mcp/permission.ts"
import { resourceServers, ResourceTools } from "#server/tool/mcp/resource.ts"
import type { RawTool, Tool } from "#server/tool/tool.ts"
import { Truncate } from "#server/tool/truncate.ts"

/** Returns an effect that lists the current tools. The resource tools are included only if a server has resources. */
export const makeMcpTools = Effect.gen(function* () {
  const mcp = yield* MCP
  const truncate = yield* Truncate
  const resourceTools = yield* ResourceTools

  return Effect.gen(function* (): Effect.fn.Return<readonly (Tool | RawTool)[], never, Truncate> {
    const tools = yield* Effect.forEach(Object.entries(yield* mcp.tools()), ([key, tool]) => fromMcpTool(key, tool))
    return (yield* resourceServers(mcp)).length === 0 ? tools : [...tools, ...resourceTools]
  }).pipe(Effect.provideService(Truncate, truncate))
})

/** Accepts any object, because the MCP server validates the arguments itself. */
const Arguments = Schema.UndefinedOr(JsonRecord)

export function fromMcpTool(key: string, { originalKey, def, description, inputSchema, execute }: McpTool) {
  const nameMetadata = hasNonAscii(originalKey) && { toolName: originalKey }
  return defineRaw(key, {
    ...(nameMetadata && { originalName: originalKey }),
    description,
    parameters: Arguments,
    jsonSchema: inputSchema,
    changesFiles: () => def.annotations?.readOnlyHint !== true,
    execute: Effect.fnUntraced(function* (args, { ask, rules, metadata }) {
      if (nameMetadata) yield* metadata({ metadata: nameMetadata })
      yield* ask(mcpToolPermission(permissionNameOf(key, originalKey, rules), args))
      return yield* execute(args)
    }),
    convert: (answer: McpResult) => {
      const result = convertMcpResult(answer)
      return { ...result, metadata: { ...result.metadata, ...nameMetadata } }
    }
  })
}
