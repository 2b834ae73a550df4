// The tool that searches the web.

import { Effect, Schema } from "effect"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"
import { assertPermission, toolLayer, withFailureMessage } from "#server/tool/v2/call.ts"
import { PermissionV2 } from "#server/tool/v2/permission/permission.ts"
import { passRefusalToModel } from "#server/tool/v2/permission/refusal.ts"
import { ToolsV2 } from "#server/tool/v2/registry.ts"
import { ToolV2 } from "#server/tool/v2/tool.ts"
import { callProvider, selectWebSearchProvider } from "#server/tool/web/search-provider.ts"
import { description, nothingFound, parameters } from "#server/tool/web/search.ts"

export const webSearchTool = LayerNode.makeLocationNode({
  name: "tool/websearch",
  layer: toolLayer("websearch", Effect.gen(make)),
  dependencies: [PermissionV2.node, RuntimeFlags.node, ToolsV2.node]
})

/** Returns undefined, so that the tool isn't offered, if the search isn't switched on. */
function* make() {
  const { enableExa: exa, enableParallel: parallel } = yield* RuntimeFlags
  if (!exa && !parallel) return undefined
  const permission = yield* PermissionV2

  return ToolV2.make({
    description: description(),
    input: parameters,
    output: Schema.Struct({ provider: Schema.String, output: Schema.String }),
    toModelOutput: ({ output }) => [{ type: "text", text: output.output }],
    execute: (args, context) =>
      Effect.gen(function* () {
        const { sessionID } = context
        const provider = selectWebSearchProvider(sessionID, { exa, parallel })
        const metadata = { ...args, provider }
        yield* assertPermission(context, permission, {
          action: "websearch",
          resources: [args.query],
          save: ["*"],
          metadata
        })
        const found = yield* callProvider(provider, args, { sessionID, extra: {} })
        return { provider, output: found ?? nothingFound }
      }).pipe(passRefusalToModel, withFailureMessage(`Unable to search the web for ${args.query}`))
  })
}
