// Routes for the workspaces of a project, and for moving a conversation to one of them.

import { Cause, Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, HttpApiSchema, OpenApi } from "effect/http-api"
import { SessionID } from "#common/records/identifier-schema.ts"
import { NamedError } from "#common/records/named-error.ts"
import {
  ConnectionStatus,
  Workspace,
  WorkspaceAdapterEntry,
  WorkspaceCreateInput,
  WorkspaceID
} from "#common/records/workspace.ts"
import { errorWithStatus, notFound } from "#server/http/error.ts"
import { InstanceContextMiddleware } from "#server/http/instance-context.ts"
import { api, operation } from "#server/http/route.ts"
import { VcsApplyError } from "#server/http/routes/vcs.ts"
import { WorkspaceRoutingMiddleware, WorkspaceRoutingQuery } from "#server/http/workspace/routing.ts"
import { VcsPatchApplyError } from "#server/project/vcs.ts"
import { WorkspaceAdapters } from "#server/project/workspace/adapter.ts"
import { WorkspaceService } from "#server/project/workspace/workspace.ts"
import { NotFoundError } from "#server/runtime/error/not-found.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { SessionWarp, WorkspaceNotFoundError } from "#server/session/warp.ts"

/**
 * The three names shared by the endpoints below. `message` holds the fields of both error classes,
 * which differ only in their name.
 */
const query = WorkspaceRoutingQuery
const path = "/experimental/workspace"
const message = { message: Schema.String }

/**
 * Neither error class is exported: they exist only as answers of this group, and the handlers
 * translate the failures of the services into them.
 */
class WorkspaceCreateError extends NamedError.create("WorkspaceCreateError", message) {}
class WorkspaceWarpError extends NamedError.create("WorkspaceWarpError", message) {}

/**
 * The middlewares cover the endpoints added before them, so new endpoints belong inside `add`.
 * Adapters, list, syncList, status and remove declare no error of their own, which is why some of
 * their handlers turn failures into defects. For warp, an `id` of `null` is valid and detaches the
 * session, while a missing `id` is refused.
 */
export const WorkspaceGroup = HttpApiGroup.make("workspace")
  .add(
    HttpApiEndpoint.get("adapters", `${path}/adapter`, {
      query,
      success: Schema.Array(WorkspaceAdapterEntry).annotate({ description: "Workspace adapters" })
    }).annotateMerge(
      operation(
        "experimental.workspace.adapter.list",
        "List workspace adapters",
        "List all available workspace adapters for the current project."
      )
    ),
    HttpApiEndpoint.get("list", path, {
      query,
      success: Schema.Array(Workspace).annotate({ description: "Workspaces" })
    }).annotateMerge(operation("experimental.workspace.list", "List workspaces", "List all workspaces.")),
    HttpApiEndpoint.post("create", path, {
      query,
      payload: WorkspaceCreateInput,
      success: Workspace.annotate({ description: "Workspace created" }),
      error: errorWithStatus(WorkspaceCreateError, 400)
    }).annotateMerge(
      operation("experimental.workspace.create", "Create workspace", "Create a workspace for the current project.")
    ),
    HttpApiEndpoint.post("syncList", `${path}/sync-list`, {
      query,
      success: HttpApiSchema.NoContent.annotate({ description: "Workspace list synced" })
    }).annotateMerge(
      operation(
        "experimental.workspace.syncList",
        "Sync workspace list",
        "Register missing workspaces returned by workspace adapters."
      )
    ),
    HttpApiEndpoint.get("status", `${path}/status`, {
      query,
      success: Schema.Array(ConnectionStatus).annotate({ description: "Workspace status" })
    }).annotateMerge(
      operation(
        "experimental.workspace.status",
        "Workspace status",
        "Get connection status for workspaces in the current project."
      )
    ),
    HttpApiEndpoint.delete("remove", `${path}/:id`, {
      params: { id: WorkspaceID },
      query,
      success: [Workspace.annotate({ description: "Workspace removed" }), HttpApiSchema.NoContent]
    }).annotateMerge(operation("experimental.workspace.remove", "Remove workspace", "Remove an existing workspace.")),
    HttpApiEndpoint.post("warp", `${path}/warp`, {
      query,
      payload: Schema.Struct({
        id: Schema.NullOr(WorkspaceID),
        sessionID: SessionID,
        copyChanges: Schema.optionalKey(Schema.Boolean)
      }),
      success: HttpApiSchema.NoContent.annotate({ description: "Session warped" }),
      error: [errorWithStatus(WorkspaceWarpError, 400), errorWithStatus(VcsApplyError, 400), notFound]
    }).annotateMerge(
      operation(
        "experimental.workspace.warp",
        "Warp session into workspace",
        "Move a session's sync history into the target workspace, or detach it to the local project."
      )
    )
  )
  .middleware(InstanceContextMiddleware)
  .middleware(WorkspaceRoutingMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "workspace", description: "Experimental HttpApi workspace routes." }))

/**
 * This is an effect and not a value: each `yield*` reads the instance of the request at hand.
 * Reading it once when the module loads would fail, as there is no current instance then.
 */
const projectID = Effect.map(currentInstance, ({ project }) => project.id)

export const WorkspaceHandlers = HttpApiBuilder.group(api.add(WorkspaceGroup), "workspace", (handlers) =>
  handlers.handleAll({
    adapters: Effect.fn("WorkspaceHttpApi.adapters")(function* () {
      // The route declares no error, so a failure of the adapters becomes a defect, which is no
      // longer part of the handler's error type.
      return yield* Effect.orDie((yield* WorkspaceAdapters).list(yield* projectID))
    }),
    list: Effect.fn("WorkspaceHttpApi.list")(function* () {
      return yield* (yield* WorkspaceService).list(yield* projectID)
    }),
    create: Effect.fn("WorkspaceHttpApi.create")(function* ({ payload }) {
      // This only builds the effect; it runs inside `catchCause` below. `projectID` stands after
      // the payload, so the project of the request wins over a field of that name in the body.
      const created = (yield* WorkspaceService).create({ ...payload, projectID: yield* projectID })
      // Catches the whole cause, so defects thrown while a workspace is made become a 400 with a
      // message too, and not only expected failures.
      return yield* Effect.catchCause(created, (cause) => {
        // A request that was only interrupted, for example because the client went away, stays
        // interrupted. Without this line it would be reported as a failed creation.
        if (Cause.hasInterruptsOnly(cause)) return Effect.interrupt
        // A cause can hold several errors. `squash` picks one, and prefers an expected failure to
        // a defect.
        const error = Cause.squash(cause)
        // The message must say something: `new Error("")` and a thrown value that is no `Error`
        // both give "Workspace creation failed".
        const reason = error instanceof Error && error.message !== "" ? error.message : "Workspace creation failed"
        return Effect.fail(new WorkspaceCreateError({ message: reason }))
      })
    }),
    syncList: Effect.fn("WorkspaceHttpApi.syncList")(function* () {
      // The result is dropped, as the route answers without a body. A failure becomes a defect
      // here too.
      yield* Effect.orDie((yield* WorkspaceService).syncList(yield* projectID))
    }),
    status: Effect.fn("WorkspaceHttpApi.status")(function* () {
      const workspaces = yield* WorkspaceService
      // `status` takes no project, so its result is narrowed to the workspaces of this one. If the
      // project has `wrk_1` and the service reports `wrk_1` and `wrk_2`, only `wrk_1` is returned.
      // A workspace without a reported status is missing from the answer.
      const projectWorkspaces = new Set((yield* workspaces.list(yield* projectID)).map(({ id }) => id))
      return workspaces.status().filter(({ workspaceID }) => projectWorkspaces.has(workspaceID))
    }),
    remove: Effect.fn("WorkspaceHttpApi.remove")(({ params }) =>
      WorkspaceService.use((workspaces) => workspaces.remove(params.id))
    ),
    warp: Effect.fn("WorkspaceHttpApi.warp")(({ payload: { id, ...input } }) =>
      Effect.mapError(
        SessionWarp.use(({ warp }) => warp({ ...input, workspaceID: id })),
        (error) => {
          // Translates each failure of the move into one of the three errors that the route
          // declares. The first two branches single out classes with an answer of their own, and
          // the last takes all others. Defects don't come through here, as `mapError` sees
          // expected failures only.
          const { message } = error
          if (error instanceof WorkspaceNotFoundError) return new NotFoundError({ message })
          // Keeps the reason, so that a client can tell why the changes could not be copied and
          // needn't read the message.
          if (error instanceof VcsPatchApplyError) return new VcsApplyError({ message, reason: error.reason })
          // A new kind of failure in `SessionWarp` ends up here, and so is answered with a 400 and
          // its message until it gets a branch of its own.
          return new WorkspaceWarpError({ message })
        }
      )
    )
  })
)
