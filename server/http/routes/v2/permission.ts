// Routes for tool calls of the second runtime that wait for permission, and for permanent approvals.

import { Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, HttpApiSchema, OpenApi } from "effect/http-api"
import { PermissionReply } from "#common/records/permission.ts"
import {
  PermissionAskResult,
  PermissionAssertInput,
  PermissionRequestV2,
  SavedPermission
} from "#common/records/v2/permission.ts"
import { api, operation } from "#server/http/route.ts"
import { PermissionNotFoundError } from "#server/http/routes/permission.ts"
import { SessionNotFoundError, withApiErrors } from "#server/http/v2/error.ts"
import { Located, LocationMiddleware, withLocation } from "#server/http/v2/location.ts"
import { SessionLocationMiddleware } from "#server/http/v2/session-location.ts"
import { LocationQuery } from "#server/http/workspace/routing.ts"
import { Location } from "#server/runtime/location.ts"
import { PermissionV2 } from "#server/tool/v2/permission/permission.ts"
import { approvalScope, PermissionSaved } from "#server/tool/v2/permission/saved.ts"

const text = Schema.String
const optional = Schema.optionalKey
const params = { sessionID: text }
const requestParams = { sessionID: text, requestID: text }
const path = "/api/session/:sessionID/permission"
/**
 * Wraps a schema in an object with a single data key. The session routes and the saved list answer
 * in this form, while the pending list of a location uses Located.
 */
const data = <Data extends Schema.Top>(data: Data) => Schema.Struct({ data })
/**
 * The session ID comes from the path, so it is taken out of the fields that the body of a create
 * request may have. The create handler puts it back before it asks.
 */
const { sessionID: _sessionID, ...askFields } = PermissionAssertInput.fields

/**
 * The position of the middleware call decides what it covers: it applies to the endpoints added
 * before it. The first three routes thus take their location from the request through
 * LocationMiddleware, and the four session routes after it each add SessionLocationMiddleware
 * themselves. A session route moved above the call would get both.
 */
export const PermissionGroupV2 = HttpApiGroup.make("server.permission")
  .add(
    HttpApiEndpoint.get("requests", "/api/permission/request", {
      query: LocationQuery,
      success: Located(Schema.Array(PermissionRequestV2))
    }).annotateMerge(
      operation(
        "v2.permission.request.list",
        "List pending permission requests",
        "Retrieve pending permission requests for a location. Those of a session need no location."
      )
    ),
    HttpApiEndpoint.get("saved", "/api/permission/saved", {
      query: { ...LocationQuery, projectID: optional(text) },
      success: data(Schema.Array(SavedPermission))
    }).annotateMerge(
      operation(
        "v2.permission.saved.list",
        "List saved permissions",
        "Retrieve saved permissions, optionally filtered by project."
      )
    ),
    HttpApiEndpoint.delete("forget", "/api/permission/saved/:id", {
      params: { id: text },
      query: LocationQuery,
      success: HttpApiSchema.NoContent
    }).annotateMerge(
      operation("v2.permission.saved.remove", "Remove saved permission", "Remove a saved permission by ID.")
    )
  )
  .middleware(LocationMiddleware)
  .add(
    HttpApiEndpoint.post("create", path, {
      params,
      payload: Schema.Struct(askFields),
      success: data(PermissionAskResult),
      error: SessionNotFoundError
    })
      .middleware(SessionLocationMiddleware)
      .annotateMerge(
        operation(
          "v2.session.permission.create",
          "Create permission request",
          "Evaluate and, when approval is required, create a permission request for a session."
        )
      ),
    HttpApiEndpoint.get("list", path, { params, success: data(Schema.Array(PermissionRequestV2)) })
      .middleware(SessionLocationMiddleware)
      .annotateMerge(
        operation(
          "v2.session.permission.list",
          "List session permission requests",
          "Retrieve pending permission requests owned by a session."
        )
      ),
    HttpApiEndpoint.get("get", `${path}/:requestID`, {
      params: requestParams,
      success: data(PermissionRequestV2),
      error: PermissionNotFoundError
    })
      .middleware(SessionLocationMiddleware)
      .annotateMerge(
        operation(
          "v2.session.permission.get",
          "Get permission request",
          "Retrieve a pending permission request owned by a session."
        )
      ),
    HttpApiEndpoint.post("reply", `${path}/:requestID/reply`, {
      params: requestParams,
      payload: Schema.Struct({ reply: PermissionReply, message: optional(text) }),
      success: HttpApiSchema.NoContent,
      error: PermissionNotFoundError
    })
      .middleware(SessionLocationMiddleware)
      .annotateMerge(
        operation(
          "v2.session.permission.reply",
          "Reply to pending permission request",
          "Respond to a pending permission request owned by a session."
        )
      )
  )
  .annotateMerge(OpenApi.annotations({ title: "permissions", description: "Experimental permission routes." }))

/**
 * The keys of this object have to match the endpoint names of the group. The get and reply
 * handlers go through requireOwnRequest, because the request ID in their path says nothing about
 * the session that owns it.
 */
export const PermissionHandlersV2 = HttpApiBuilder.group(api.add(PermissionGroupV2), "server.permission", (handlers) =>
  handlers.handleAll({
    requests: Effect.fn("PermissionV2HttpApi.requests")(() =>
      withLocation(PermissionV2.use((permission) => permission.list()))
    ),
    saved: Effect.fn("PermissionV2HttpApi.saved")(function* ({ query: { projectID } }) {
      const saved = yield* PermissionSaved
      // Without a project the list is narrowed to the approval scope of the current location. With
      // one, the location plays no part in the choice: the whole list is read and then filtered
      // here.
      if (!projectID) return { data: yield* saved.list({ projectID: approvalScope(yield* Location) }) }
      // A stored scope is either the project ID itself or that ID followed by a colon and more.
      // For project "p1" the scopes "p1" and "p1:x" match, but "p10" does not, which a plain
      // prefix test would let through.
      const isOfProject = (scope: string) => scope === projectID || scope.startsWith(`${projectID}:`)
      // The field is called projectID but may hold such a longer scope, so comparing it for
      // equality would lose entries.
      return { data: (yield* saved.list()).filter((one) => isOfProject(one.projectID)) }
    }),
    forget: Effect.fn("PermissionV2HttpApi.forget")(({ params: { id } }) =>
      PermissionSaved.use((saved) => saved.remove(id))
    ),

    create: Effect.fn("PermissionV2HttpApi.create")(function* ({ params, payload }) {
      // The path parameters are spread last, so the session in the path decides which session the
      // request belongs to. The call is only described here and runs inside withApiErrors below.
      const decision = PermissionV2.use((permission) => permission.ask({ ...payload, ...params }))
      return { data: yield* withApiErrors(decision) }
    }),
    list: Effect.fn("PermissionV2HttpApi.list")(function* ({ params: { sessionID } }) {
      return { data: yield* PermissionV2.use((permission) => permission.forSession(sessionID)) }
    }),
    get: Effect.fn("PermissionV2HttpApi.get")(function* ({ params }) {
      return { data: yield* requireOwnRequest(params) }
    }),
    reply: Effect.fn("PermissionV2HttpApi.reply")(function* ({ params, payload }) {
      // The ownership check comes first and ends the handler on failure, so a reply under the
      // wrong session never reaches the service.
      const { id: requestID } = yield* requireOwnRequest(params)
      // The payload adds the reply and, if the client sent one, the message. Its schema has no
      // requestID, so the spread cannot replace the ID that was just checked.
      const reply = PermissionV2.use((permission) => permission.reply({ requestID, ...payload }))
      // The endpoint declares PermissionNotFoundError alone, so every typed failure of the reply
      // is turned into it, whatever its cause. The yielded value is dropped because the route
      // answers without content.
      yield* Effect.mapError(reply, () => requestNotFound(requestID))
    })
  })
)

/** Fails if the request belongs to another session. */
const requireOwnRequest = Effect.fnUntraced(function* ({
  sessionID,
  requestID
}: {
  readonly sessionID: string
  readonly requestID: string
}) {
  // The service looks the request up by its ID alone, which is why the session is compared
  // afterwards.
  const request = yield* PermissionV2.use((permission) => permission.get(requestID))
  // A missing request gives undefined here and fails the comparison just as one from another
  // session does. Both end in the same error, so the answer does not tell a client that the ID
  // exists elsewhere. On success the whole request is returned, which the get handler sends and
  // the reply handler uses for its ID.
  return request?.sessionID === sessionID ? request : yield* requestNotFound(requestID)
})

/**
 * Builds the error without raising it. The caller decides how it fails: requireOwnRequest yields
 * it, and the reply handler returns it from mapError.
 */
const requestNotFound = (requestID: string) =>
  new PermissionNotFoundError({ requestID, message: `Permission request not found: ${requestID}` })
