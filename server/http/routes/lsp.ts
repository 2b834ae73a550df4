// Routes for the language servers and formatters of an open folder.

import { Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, OpenApi } from "effect/http-api"
import { FormatterStatus, LspStatus } from "#common/records/lsp.ts"
import { InstanceContextMiddleware } from "#server/http/instance-context.ts"
import { api, operation } from "#server/http/route.ts"
import { WorkspaceRoutingMiddleware, WorkspaceRoutingQuery } from "#server/http/workspace/routing.ts"
import { Formatters } from "#server/lsp/formatter/formatter.ts"
import { LSP } from "#server/lsp/lsp.ts"

/**
 * Shared by both endpoints, which take no parameters beyond those for routing.
 */
const query = WorkspaceRoutingQuery

/**
 * Neither endpoint declares an error of its own, so a handler that starts to fail with a typed
 * error also needs an `error` schema here.
 */
export const LspGroup = HttpApiGroup.make("lsp")
  .add(
    HttpApiEndpoint.get("lsp", "/lsp", { query, success: Schema.Array(LspStatus) }).annotateMerge(
      operation("lsp.status", "Get LSP status")
    ),
    HttpApiEndpoint.get("formatter", "/formatter", { query, success: Schema.Array(FormatterStatus) }).annotateMerge(
      operation("formatter.status", "Get formatter status")
    )
  )
  .middleware(InstanceContextMiddleware)
  .middleware(WorkspaceRoutingMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "lsp", description: "Language servers and formatters." }))

/**
 * The services are looked up for each request, inside the context that the group's middleware sets
 * up. The span names begin with "InstanceHttpApi" and not with the name of this group, which
 * matters when searching traces for them.
 */
export const LspHandlers = HttpApiBuilder.group(api.add(LspGroup), "lsp", (handlers) =>
  handlers.handleAll({
    lsp: Effect.fn("InstanceHttpApi.lsp")(() => LSP.use((lsp) => lsp.status())),
    formatter: Effect.fn("InstanceHttpApi.formatter")(() => Formatters.use((formatters) => formatters.status()))
  })
)
