// Routes for tool calls that wait for the user's permission.

import { Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, OpenApi } from "effect/http-api"
import { PermissionReply, PermissionRequest } from "#common/records/permission.ts"
import { InstanceContextMiddleware } from "#server/http/instance-context.ts"
import { api, operation } from "#server/http/route.ts"
import {
  isPlaceNamed,
  routedSession,
  WorkspaceRoutingMiddleware,
  WorkspaceRoutingQuery
} from "#server/http/workspace/routing.ts"
import { Permission } from "#server/session/permission.ts"

const query = WorkspaceRoutingQuery
const text = Schema.String
const replyDescription = "Approve or deny a permission request from the AI assistant."

/**
 * Also gives `reply` the type of its input. The message is optional, and the deprecated route has
 * no field for one.
 */
const PermissionReplyBody = Schema.Struct({ reply: PermissionReply, message: Schema.optionalKey(text) })

/**
 * Carries the id both as a field, for programs, and within the message, for people. The status
 * belongs to the class, so an endpoint only has to list it.
 */
export class PermissionNotFoundError extends Schema.TaggedError<PermissionNotFoundError>()(
  "PermissionNotFoundError",
  { requestID: text, message: text },
  { httpApiStatus: 404 }
) {}

/**
 * Both middlewares come after the last endpoint and so cover all three. An endpoint added below
 * them would run without the instance context.
 */
export const PermissionGroup = HttpApiGroup.make("permission")
  .add(
    HttpApiEndpoint.get("list", "/permission", {
      query,
      success: Schema.Array(PermissionRequest).annotate({ description: "List of pending permissions" })
    }).annotateMerge(
      operation(
        "permission.list",
        "List pending permissions",
        "Get all pending permission requests across all sessions. In the folder that the request names, or else in all that are open."
      )
    ),
    HttpApiEndpoint.post("reply", "/permission/:requestID/reply", {
      params: { requestID: text },
      query,
      payload: PermissionReplyBody,
      success: Schema.Boolean.annotate({ description: "Permission processed successfully" }),
      error: PermissionNotFoundError
    }).annotateMerge(operation("permission.reply", "Respond to permission request", replyDescription)),
    HttpApiEndpoint.post("respond", "/session/:sessionID/permissions/:permissionID", {
      params: { sessionID: text, permissionID: text },
      query,
      payload: Schema.Struct({ response: PermissionReply }),
      success: Schema.Boolean,
      error: PermissionNotFoundError
    })
      .annotateMerge(operation("permission.respond", "Respond to permission", replyDescription))
      .annotate(OpenApi.Deprecated, true)
  )
  .middleware(InstanceContextMiddleware)
  .middleware(WorkspaceRoutingMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "permission", description: "Experimental HttpApi permission routes." }))

/**
 * The two answering routes differ only in the shape of their input. Both end in the function
 * `reply`, which is defined further down; that works because the handlers run only when a request
 * arrives.
 */
export const PermissionHandlers = HttpApiBuilder.group(api.add(PermissionGroup), "permission", (handlers) =>
  handlers.handleAll({
    list: Effect.fn("PermissionHttpApi.list")(function* () {
      const permissions = yield* Permission
      // The inner `yield*` finds out whether the request names a place, the condition then picks
      // one of two effects, and the outer `yield*` runs the picked one. The parentheses are
      // needed, since `yield*` binds more loosely than the conditional.
      return yield* (yield* isPlaceNamed) ? permissions.list() : permissions.listAll()
    }),
    reply: Effect.fn("PermissionHttpApi.reply")(({ params, payload }) => reply({ ...params, ...payload })),
    respond: Effect.fn("PermissionHttpApi.respond")(function* ({ params, payload }) {
      // An unknown session fails here, before the reply is given.
      yield* routedSession(params.sessionID)
      // Translates the older names: `permissionID` becomes `requestID`, and `response` becomes
      // `reply`.
      return yield* reply({ requestID: params.permissionID, reply: payload.response })
    })
  })
)

/**
 * Replaces the result by `true`, and turns the service's error into the one that the endpoints
 * declare. The mapping reads `requestID` from whatever error arrives, so each error of the service
 * must have that field. The 404 then names the id that the service didn't find.
 */
const reply = (input: typeof PermissionReplyBody.Type & { readonly requestID: string }) =>
  Permission.use((permissions) => permissions.reply(input)).pipe(
    Effect.as(true),
    Effect.mapError(
      ({ requestID }) =>
        new PermissionNotFoundError({ requestID, message: `Permission request not found: ${requestID}` })
    )
  )
