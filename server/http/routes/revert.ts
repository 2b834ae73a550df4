// Routes for the changes of a turn, and for reverting them.

import { Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, HttpApiSchema, OpenApi } from "effect/http-api"
import { FileDiff, RestoredSession, RevertInput, Session, SetBack } from "#common/records/session.ts"
import { errorWithStatus, notFound } from "#server/http/error.ts"
import { InstanceContextMiddleware, requireFolder } from "#server/http/instance-context.ts"
import { api, operation, sendUnvalidated } from "#server/http/route.ts"
import { routedSession, WorkspaceRoutingMiddleware, WorkspaceRoutingQuery } from "#server/http/workspace/routing.ts"
import { VersionGoneError } from "#server/project/snapshot/revert/exchange-version.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { SessionSummary } from "#server/session/changes/summary.ts"
import { SessionRevert } from "#server/session/revert/revert.ts"
import { RevertIncompleteError } from "#server/session/revert/reverted-files.ts"
import { FileRefusedError, SetBackFiles } from "#server/session/revert/set-back.ts"
import { SessionBusyError } from "#server/session/run-state.ts"

const query = WorkspaceRoutingQuery
const params = { sessionID: Schema.String }
const sessionPath = "/session/:sessionID"
/**
 * Shared by revert and unrevert. Two of the three have status 409, so the status alone doesn't
 * tell a busy session from an incomplete revert. "as const" keeps this a tuple, so that the type
 * of each error stays known.
 */
const error = [notFound, errorWithStatus(SessionBusyError, 409), errorWithStatus(RevertIncompleteError, 409)] as const

/**
 * The place of each middleware call matters, since it covers only the endpoints added before it.
 * The first four get the instance context and the routing. The diff is added between the two
 * calls, so it gets the routing alone and can't count on a current instance.
 */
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
        "Takes back the files from a message on. The next prompt drops this message and all after it."
      )
    ),
    HttpApiEndpoint.post("unrevert", `${sessionPath}/unrevert`, {
      params,
      query,
      success: RestoredSession,
      error
    }).annotateMerge(operation("session.unrevert", "Restore reverted messages")),
    HttpApiEndpoint.get("setBack", `${sessionPath}/set-back`, {
      params,
      query,
      success: Schema.Array(SetBack)
    }).annotateMerge(
      operation(
        "session.setBack",
        "List the files that reverts have set back",
        "Their later versions, which the user may have written, are kept for 30 days."
      )
    ),
    HttpApiEndpoint.post("exchangeVersion", `${sessionPath}/set-back/exchange`, {
      params,
      query,
      payload: Schema.Struct({ version: Schema.String, isExchanged: Schema.Boolean }),
      success: HttpApiSchema.NoContent,
      error: [notFound, errorWithStatus(VersionGoneError, 410), errorWithStatus(FileRefusedError, 409)]
    }).annotateMerge(
      operation(
        "session.exchangeVersion",
        "Exchange a file with its later version",
        'With "isExchanged": false, exchanges them back.'
      )
    )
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
      // Runs before the service is called, so a failure here ends the request while nothing has
      // been reverted yet.
      yield* requireFolder
      // The path parameters are spread last, so the sessionID of the path wins over a field of
      // that name in the payload.
      return yield* sendUnvalidated(SessionRevert.use((reverts) => reverts.revert({ ...payload, ...params })))
    }),
    unrevert: Effect.fn("SessionHttpApi.unrevert")(function* ({ params }) {
      yield* requireFolder
      return yield* sendUnvalidated(SessionRevert.use((reverts) => reverts.unrevert(params)))
    }),
    setBack: Effect.fn("SessionHttpApi.setBack")(function* ({ params }) {
      // This handler only reads, and unlike the three that change files it doesn't ask for
      // requireFolder. The directory comes from the instance that the middleware provides, not
      // from the request's own fields.
      const { directory } = yield* currentInstance
      return yield* SetBackFiles.use((setBack) => setBack.list({ ...params, directory }))
    }),
    exchangeVersion: Effect.fn("SessionHttpApi.exchangeVersion")(function* ({ params, payload }) {
      yield* requireFolder
      const { directory } = yield* currentInstance
      // The payload brings "version" and "isExchanged", the path brings the session, and the
      // instance brings the directory. The last two are written later, so they have precedence.
      // Success carries no value, which fits the declared NoContent.
      return yield* SetBackFiles.use((setBack) => setBack.exchange({ ...payload, ...params, directory }))
    }),
    diff: Effect.fn("SessionHttpApi.diff")(function* ({ params, query }) {
      // The session itself isn't used. The call is here for its failure: if the session can't be
      // resolved, the request ends before any diff is made.
      yield* routedSession(params.sessionID)
      // Passes on the whole query, so the routing fields reach the service along with the optional
      // messageID. The sessionID of the path comes last and has precedence.
      return yield* sendUnvalidated(SessionSummary.use((summary) => summary.diff({ ...query, ...params })))
    })
  })
)
