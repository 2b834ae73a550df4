// Routes for the changes of a turn, and for reverting them.

import { Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, OpenApi } from "effect/http-api"
import { FileDiff, RevertInput, Session } from "#common/session.ts"
import { errorWithStatus, notFound } from "#server/http/error.ts"
import { InstanceContextMiddleware, requireFolder } from "#server/http/instance-context.ts"
import { api, operation, sendUnvalidated } from "#server/http/route.ts"
import { routedSession, WorkspaceRoutingMiddleware, WorkspaceRoutingQuery } from "#server/http/workspace/routing.ts"
import { SessionRevert } from "#server/session/revert.ts"
import { RevertIncompleteError } from "#server/session/reverted-files.ts"
import { SessionBusyError } from "#server/session/run-state.ts"
import { SessionSummary } from "#server/session/summary.ts"

const query = WorkspaceRoutingQuery
const params = { sessionID: Schema.String }
const sessionPath = "/session/:sessionID"
const error = [notFound, errorWithStatus(SessionBusyError, 409), errorWithStatus(RevertIncompleteError, 409)] as const

export const RevertGroup = HttpApiGroup.make("revert")
  .add(
    HttpApiEndpoint.post("revert", `${sessionPath}/revert`, {
      params,
      query,
      payload: RevertInput,
      success: Session,
      error
    }).annotateMerge(
      operation(
        "session.revert",
        "Revert message",
        "Takes back the files from a message on. The next prompt drops the messages."
      )
    ),
    HttpApiEndpoint.post("unrevert", `${sessionPath}/unrevert`, {
      params,
      query,
      success: Session,
      error
    }).annotateMerge(operation("session.unrevert", "Restore reverted messages"))
  )
  .middleware(InstanceContextMiddleware)
  .add(
    HttpApiEndpoint.get("diff", `${sessionPath}/diff`, {
      params,
      query: { ...query, messageID: Schema.optionalKey(Schema.String) },
      success: Schema.Array(FileDiff)
    }).annotateMerge(operation("session.diff", "Get the file changes that followed from a message of the user"))
  )
  .middleware(WorkspaceRoutingMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "revert", description: "The file changes of a conversation." }))

export const RevertHandlers = HttpApiBuilder.group(api.add(RevertGroup), "revert", (handlers) =>
  handlers.handleAll({
    revert: Effect.fn("SessionHttpApi.revert")(function* ({ params, payload }) {
      yield* requireFolder
      return yield* sendUnvalidated(SessionRevert.use((reverts) => reverts.revert({ ...payload, ...params })))
    }),
    unrevert: Effect.fn("SessionHttpApi.unrevert")(function* ({ params }) {
      yield* requireFolder
      return yield* sendUnvalidated(SessionRevert.use((reverts) => reverts.unrevert(params)))
    }),
    diff: Effect.fn("SessionHttpApi.diff")(function* ({ params, query }) {
      yield* routedSession(params.sessionID)
      return yield* sendUnvalidated(SessionSummary.use((summary) => summary.diff({ ...query, ...params })))
    })
  })
)
