// Routes with which two agent servers synchronize conversations.

import { Effect, Schema, Stream } from "effect"
import { HttpServerResponse } from "effect/http"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, OpenApi } from "effect/http-api"
import { SessionID } from "#common/records/identifier-schema.ts"
import { HistoryEvent, ReplayEvent } from "#common/records/workspace.ts"
import { BadRequest, badRequest } from "#server/http/error.ts"
import { InstanceContextMiddleware } from "#server/http/instance-context.ts"
import { api, operation } from "#server/http/route.ts"
import { WorkspaceRoutingMiddleware, WorkspaceRoutingQuery } from "#server/http/workspace/routing.ts"
import { WorkspaceService } from "#server/project/workspace/workspace.ts"
import { currentInstance, WorkspaceRef } from "#server/runtime/instance/instance.ts"

const query = WorkspaceRoutingQuery
const text = Schema.String
/**
 * Serves as the payload of "steal" and as the success value of both "replay" and "steal", so a
 * change here alters all three.
 */
const sessionID = Schema.Struct({ sessionID: SessionID })

/**
 * Both middleware calls come after the single add, so all four routes have the instance context
 * that their handlers read.
 */
export const SyncGroup = HttpApiGroup.make("sync")
  .add(
    HttpApiEndpoint.post("start", "/sync/start", {
      query,
      success: Schema.Boolean.annotate({ description: "Workspace sync started" })
    }).annotateMerge(
      operation(
        "sync.start",
        "Start workspace sync",
        "Start sync loops for workspaces in the current project that have active sessions."
      )
    ),
    HttpApiEndpoint.post("replay", "/sync/replay", {
      query,
      payload: Schema.Struct({
        directory: text,
        events: Schema.NonEmptyArray(ReplayEvent)
      }),
      success: sessionID.annotate({ description: "Replayed sync events" }),
      error: badRequest
    }).annotateMerge(
      operation("sync.replay", "Replay sync events", "Validate and replay a complete sync event history.")
    ),
    HttpApiEndpoint.post("steal", "/sync/steal", {
      query,
      payload: sessionID,
      success: sessionID.annotate({ description: "Session stolen into workspace" }),
      error: badRequest
    }).annotateMerge(
      operation(
        "sync.steal",
        "Steal session into workspace",
        "Update a session to belong to the current workspace through the sync event system."
      )
    ),
    HttpApiEndpoint.post("history", "/sync/history", {
      query: { ...query, project: Schema.optionalKey(text) },
      payload: Schema.Record(text, Schema.Natural),
      success: Schema.Array(HistoryEvent).annotate({ description: "Sync events" }),
      error: badRequest
    }).annotateMerge(
      operation(
        "sync.history.list",
        "List sync events",
        "List sync events for all aggregates. Keys are aggregate IDs the client already knows about, values are the last known sequence ID. Events with seq > value are returned for those aggregates. Aggregates not listed in the input get their full history."
      )
    )
  )
  .middleware(InstanceContextMiddleware)
  .middleware(WorkspaceRoutingMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "sync", description: "Experimental HttpApi sync routes." }))

export const SyncHandlers = HttpApiBuilder.group(api.add(SyncGroup), "sync", (handlers) =>
  handlers.handleAll({
    start: Effect.fn("SyncHttpApi.start")(function* () {
      const workspaces = yield* WorkspaceService
      const { project } = yield* currentInstance
      // Detached, so the loops outlive the request, which would otherwise end them with its own
      // fiber. Failures and defects are logged as warnings, since nobody waits for the result. The
      // "true" below therefore says that the start was requested, not that it succeeded.
      yield* Effect.forkDetach(Effect.ignoreCause(workspaces.startWorkspaceSyncing(project.id), { log: "Warn" }))
      return true
    }),
    replay: Effect.fn("SyncHttpApi.replay")(function* ({ payload: { directory, events } }) {
      // The schema demands at least one event, so the first one exists and the "!" on the last one
      // holds. The session is named by the first event. For events with seq 3, 4 and 5, the log
      // shows 3 events, first 3 and last 5.
      const [{ aggregateID: sessionID, seq: first }] = events
      const logDetails = { sessionID, events: events.length, first, last: events.at(-1)!.seq, directory }
      yield* Effect.logInfo("sync replay requested", logDetails)
      const { worktree } = yield* currentInstance
      // The workspace may be undefined here, unlike in "steal". The directory of the payload goes
      // only into the log; the service gets the worktree of the current instance.
      yield* (yield* WorkspaceService).receive({ events, workspaceID: yield* WorkspaceRef, worktree })
      // Reached only if the events were received. A "requested" entry without this one thus marks
      // a replay that failed or was interrupted.
      yield* Effect.logInfo("sync replay complete", logDetails)
      return { sessionID }
    }),
    steal: Effect.fn("SyncHttpApi.steal")(function* ({ payload: { sessionID } }) {
      const workspaceID = yield* WorkspaceRef
      // Without this check there would be no workspace to give the session to, so the request ends
      // before the service is called.
      if (workspaceID === undefined)
        return yield* Effect.fail(new BadRequest({ message: "This server serves no workspace" }))
      const { directory } = yield* currentInstance
      // Turns a failure of the service into the error that the endpoint declares. Only the message
      // is kept, so the client still learns the reason.
      yield* Effect.mapError(
        WorkspaceService.use((workspaces) => workspaces.steal({ sessionID, workspaceID, directory })),
        ({ message }) => new BadRequest({ message })
      )
      yield* Effect.logInfo("sync session stolen", { sessionID, workspaceID })
      return { sessionID }
    }),
    history: Effect.fn("SyncHttpApi.history")(function* ({ payload, query }) {
      // The service returns a stream, not an effect, so there is no yield* on the result. Nothing
      // has been read from it at this point.
      const history = (yield* WorkspaceService).history(payload, query.project)
      // Sends the text piece by piece as it is, without gathering it first. Nothing here adds
      // brackets or commas, so the stream itself must yield complete JSON. A failure after the
      // headers have gone out can no longer change the status.
      return HttpServerResponse.stream(Stream.encodeText(history), { contentType: "application/json" })
    })
  })
)
