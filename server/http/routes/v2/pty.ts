// Routes for the terminals of a location, which both runtimes share.

import { Effect, Layer, Schema } from "effect"
import {
  HttpApiBuilder,
  HttpApiEndpoint,
  HttpApiError,
  HttpApiGroup,
  HttpApiMiddleware,
  HttpApiSchema,
  OpenApi
} from "effect/http-api"
import { PtyCreateInput, Pty as PtyRecord, PtyUpdateInput } from "#common/records/pty.ts"
import { BadRequest, badRequest } from "#server/http/error.ts"
import { PtyConnectAuthorization } from "#server/http/front/ticket.ts"
import { InstanceContextMiddleware } from "#server/http/instance-context.ts"
import { api, operation } from "#server/http/route.ts"
import { connectTerminal, issueTicket, PtyForbiddenError, ptyNotFound, TerminalQuery } from "#server/http/routes/pty.ts"
import { Located, withLocationOf } from "#server/http/v2/location.ts"
import { LocationQuery, requestedLocation, WorkspaceRouteContext } from "#server/http/workspace/routing.ts"
import { Pty } from "#server/project/pty/pty.ts"
import { currentLocation } from "#server/runtime/location.ts"

/**
 * The location fields are shared by the routes of both groups below; the connect route adds its
 * own fields to them.
 */
const query = LocationQuery
const params = { ptyID: Schema.String }
const ptyPath = "/api/pty/:ptyID"

/** Provides the request's folder in the form that routes of the first runtime use. */
export class LocationFolderMiddleware extends HttpApiMiddleware.Service<
  LocationFolderMiddleware,
  { provides: WorkspaceRouteContext }
>()("@kestrune/HttpApiLocationFolder") {
  /**
   * Resolves the location for each request and runs the route with the result in its context. The
   * workspace is renamed to workspaceID on the way, and session is set to undefined because the
   * paths here name a terminal and no session.
   */
  static readonly layer = Layer.succeed(LocationFolderMiddleware, (route) =>
    Effect.flatMap(requestedLocation, ({ directory, workspace: workspaceID }) =>
      Effect.provideService(route, WorkspaceRouteContext, { directory, workspaceID, session: undefined })
    )
  )
}

/**
 * The routes that manage terminals with ordinary requests. The create route lists NoContent beside
 * its input, so a client may send no body at all. A client asks connectToken for a ticket here and
 * opens the WebSocket through the group below.
 */
export const PtyGroupV2 = HttpApiGroup.make("server.pty")
  .add(
    HttpApiEndpoint.get("list", "/api/pty", { query, success: Located(Schema.Array(PtyRecord)) }).annotateMerge(
      operation(
        "v2.pty.list",
        "List PTY sessions",
        "List PTY sessions for a location, including exited sessions retained until removal."
      )
    ),
    HttpApiEndpoint.post("create", "/api/pty", {
      query,
      payload: [PtyCreateInput, HttpApiSchema.NoContent],
      success: Located(PtyRecord),
      error: badRequest
    }).annotateMerge(
      operation("v2.pty.create", "Create PTY session", "Create a pseudo-terminal session for a location.")
    ),
    HttpApiEndpoint.get("get", ptyPath, {
      params,
      query,
      success: Located(PtyRecord),
      error: ptyNotFound
    }).annotateMerge(
      operation("v2.pty.get", "Get PTY session", "Get one PTY session, including its exit code once exited.")
    ),
    HttpApiEndpoint.put("update", ptyPath, {
      params,
      query,
      payload: PtyUpdateInput,
      success: Located(PtyRecord),
      error: ptyNotFound
    }).annotateMerge(
      operation("v2.pty.update", "Update PTY session", "Update the title or viewport size of one PTY session.")
    ),
    HttpApiEndpoint.delete("remove", ptyPath, {
      params,
      query,
      success: HttpApiSchema.NoContent,
      error: ptyNotFound
    }).annotateMerge(operation("v2.pty.remove", "Remove PTY session", "Terminate and remove one PTY session.")),
    HttpApiEndpoint.post("connectToken", `${ptyPath}/connect-token`, {
      params,
      query,
      success: Located(Schema.Struct({ ticket: Schema.String })),
      error: [PtyForbiddenError, ptyNotFound]
    }).annotateMerge(
      operation(
        "v2.pty.connectToken",
        "Create PTY WebSocket token",
        "Create a short-lived single-use ticket for opening a PTY WebSocket connection."
      )
    )
  )
  .middleware(InstanceContextMiddleware)
  .middleware(LocationFolderMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "pty", description: "Experimental location-scoped PTY routes." }))

/**
 * Connecting has a group of its own so that PtyConnectAuthorization covers this route and not
 * those above. Its errors have no body: they are the bare statuses 403, 404 and 426, the last
 * being HTTP's Upgrade Required, for a request that should have asked for a WebSocket.
 */
export const PtyConnectGroupV2 = HttpApiGroup.make("server.pty-connect")
  .add(
    HttpApiEndpoint.get("connect", `${ptyPath}/connect`, {
      params,
      query: { ...query, ...TerminalQuery },
      success: Schema.Boolean,
      error: [HttpApiError.ForbiddenNoContent, HttpApiError.NotFoundNoContent, HttpApiSchema.Empty(426)]
    }).annotateMerge(
      operation(
        "v2.pty.connect",
        "Connect to PTY session",
        "Establish a WebSocket connection streaming PTY output and accepting terminal input."
      )
    )
  )
  .middleware(InstanceContextMiddleware)
  .middleware(LocationFolderMiddleware)
  .middleware(PtyConnectAuthorization)
  .annotateMerge(OpenApi.annotations({ title: "pty", description: "PTY websocket route." }))

/**
 * The sibling route files import a ready withLocation. This one is built from currentLocation
 * instead, since these groups use LocationFolderMiddleware and not LocationMiddleware. The line
 * has to stay at module level, where the handlers below share it.
 */
const withLocation = withLocationOf(currentLocation)

/**
 * Apart from create, the handlers pass failures on unchanged, so what the terminal service fails
 * with has to fit the errors that the endpoints declare. A request to create without a body has an
 * undefined payload and is treated as an empty input. If creation fails, the error becomes a
 * BadRequest of kind "Payload", which has a folder key only when the failure names one. The remove
 * handler skips withLocation because its answer has no content. The connectToken handler hands
 * over requestedLocation as an effect, not as a resolved value.
 */
export const PtyHandlersV2 = HttpApiBuilder.group(api.add(PtyGroupV2), "server.pty", (handlers) =>
  handlers.handleAll({
    list: Effect.fn("PtyV2HttpApi.list")(() => withLocation(Pty.use((ptys) => ptys.list()))),
    create: Effect.fn("PtyV2HttpApi.create")(({ payload }) =>
      withLocation(Pty.use((ptys) => ptys.create(payload ?? {}))).pipe(
        Effect.mapError(
          ({ message, folder }) => new BadRequest({ message, kind: "Payload", ...(folder && { folder }) })
        )
      )
    ),
    get: Effect.fn("PtyV2HttpApi.get")(({ params }) => withLocation(Pty.use((ptys) => ptys.get(params.ptyID)))),
    update: Effect.fn("PtyV2HttpApi.update")(({ params, payload }) =>
      withLocation(Pty.use((ptys) => ptys.update(params.ptyID, payload)))
    ),
    remove: Effect.fn("PtyV2HttpApi.remove")(({ params }) => Pty.use((ptys) => ptys.remove(params.ptyID))),
    connectToken: Effect.fn("PtyV2HttpApi.connectToken")(({ params, request }) =>
      withLocation(issueTicket(params.ptyID, request, requestedLocation))
    )
  })
)

/**
 * The work is done by connectTerminal, which comes from the terminal routes outside this folder,
 * so a change there affects this route too. It gets the whole query, with the location fields as
 * well as those of TerminalQuery, and the raw request.
 */
export const PtyConnectHandlersV2 = HttpApiBuilder.group(api.add(PtyConnectGroupV2), "server.pty-connect", (handlers) =>
  handlers.handle(
    "connect",
    Effect.fn("PtyV2HttpApi.connect")(({ params, query, request }) => connectTerminal(params.ptyID, query, request))
  )
)
