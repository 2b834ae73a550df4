// Routes for the agent's tools in a folder.

import { Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, OpenApi } from "effect/http-api"
import { ToolListItem } from "#common/records/tool.ts"
import { Agent } from "#server/config/agent/agent.ts"
import { InstanceContextMiddleware } from "#server/http/instance-context.ts"
import { api, operation } from "#server/http/route.ts"
import { WorkspaceRoutingMiddleware, WorkspaceRoutingQuery } from "#server/http/workspace/routing.ts"
import { ToolRegistry } from "#server/tool/registry.ts"
import { fromTool } from "#server/tool/schema.ts"

/**
 * Answers two questions from ToolRegistry: which tools a given model is offered, and which ids the
 * registry knows. `ToolGroup` declares the paths and schemas, and `ToolHandlers` implements them
 * under the same names, `list` and `ids`. The middleware is attached to the group, so it applies
 * to both endpoints. `list` narrows the tools by provider, model and agent, while `ids` passes the
 * registry's answer through unchanged.
 */
export const ToolGroup = HttpApiGroup.make("tool")
  .add(
    HttpApiEndpoint.get("list", "/experimental/tool", {
      query: { ...WorkspaceRoutingQuery, provider: Schema.String, model: Schema.String },
      success: Schema.Array(ToolListItem).annotate({ description: "Tools" })
    }).annotateMerge(
      operation("tool.list", "List tools", "The tools that a provider's model is offered, with their parameters.")
    ),
    HttpApiEndpoint.get("ids", "/experimental/tool/ids", {
      query: WorkspaceRoutingQuery,
      success: Schema.Array(Schema.String).annotate({ description: "Tool IDs" })
    }).annotateMerge(operation("tool.ids", "List tool IDs", "The ids of all built-in and registered tools."))
  )
  .middleware(InstanceContextMiddleware)
  .middleware(WorkspaceRoutingMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "tool" }))

export const ToolHandlers = HttpApiBuilder.group(api.add(ToolGroup), "tool", (handlers) =>
  handlers.handleAll({
    list: Effect.fn("ToolHttpApi.list")(function* ({ query: { provider, model } }) {
      // The request names no agent, so the tools are looked up for the default one.
      const agent = yield* Agent.use((agents) => agents.defaultInfo())
      const tools = yield* ToolRegistry.use(({ tools }) => tools({ providerID: provider, modelID: model, agent }))
      // Only these three fields leave the server. `fromTool` derives the parameters from the whole
      // tool.
      return tools.map((tool) => ({ id: tool.id, description: tool.description, parameters: fromTool(tool) }))
    }),
    ids: Effect.fn("ToolHttpApi.ids")(() => ToolRegistry.use(({ ids }) => ids()))
  })
)
