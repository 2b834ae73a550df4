// Routes for the enabled experiments, and for the conversations of all projects.

import { Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, OpenApi } from "effect/http-api"
import { Capabilities } from "#common/records/server.ts"
import { GlobalSession } from "#common/records/session.ts"
import { Session } from "#server/history/session/session.ts"
import { pageResponse } from "#server/http/page-response.ts"
import { api, operation } from "#server/http/route.ts"
import { SessionQuery } from "#server/http/routes/session.ts"
import { WorkspaceRoutingMiddleware, WorkspaceRoutingQuery } from "#server/http/workspace/routing.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"

export const ExperimentalGroup = HttpApiGroup.make("experimental")
  .add(
    HttpApiEndpoint.get("capabilities", "/experimental/capabilities", {
      query: WorkspaceRoutingQuery,
      success: Capabilities
    }).annotateMerge(operation("experimental.capabilities.get", "Get experimental capabilities")),
    HttpApiEndpoint.get("session", "/experimental/session", {
      query: {
        ...SessionQuery,
        cursor: Schema.optionalKey(
          Schema.Finite.annotate({ description: 'The header "X-Next-Cursor" of the previous page.' })
        ),
        archived: Schema.optionalKey(Schema.Boolean)
      },
      success: Schema.Array(GlobalSession)
    }).annotateMerge(
      operation(
        "experimental.session.list",
        "List sessions",
        "Get a list of all Kestrune sessions across projects, sorted by most recently updated. Archived sessions are excluded by default."
      )
    )
  )
  .middleware(WorkspaceRoutingMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "experimental" }))

export const ExperimentalHandlers = HttpApiBuilder.group(api.add(ExperimentalGroup), "experimental", (handlers) =>
  handlers.handleAll({
    capabilities: Effect.fn("ExperimentalHttpApi.capabilities")(function* () {
      const flags = yield* RuntimeFlags
      return {
        backgroundSubagents: flags.experimentalBackgroundSubagents,
        lspTool: flags.experimentalLspTool,
        planMode: flags.experimentalPlanMode
      }
    }),
    // Clients send their folder with every request, but it doesn't filter this list.
    session: Effect.fn("ExperimentalHttpApi.session")(function* ({
      query: { directory: _directory, workspace: _workspace, limit = 100, ...filter },
      request
    }) {
      const sessions = yield* Session
      const found = yield* sessions.listGlobal({ ...filter, limit: limit + 1 })
      const page = found.slice(0, limit)
      const cursor = page.at(-1)?.time.updated
      const next = found[limit]
      if (cursor === undefined || next === undefined) return pageResponse(request, page, undefined)

      // The next page begins before the cursor, so this page must contain all sessions with exactly that timestamp.
      const completePage =
        next.time.updated === cursor
          ? yield* sessions.listGlobal({ ...filter, start: cursor, limit: Number.MAX_SAFE_INTEGER })
          : page
      return pageResponse(request, completePage, { parameter: "cursor", cursor: String(cursor), limit })
    })
  })
)
