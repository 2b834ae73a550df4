// Routes that create, change and remove terminals, and the WebSocket for their input and output.

import { Effect, Schema } from "effect"
import { type HttpServerRequest, HttpServerResponse } from "effect/http"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiError, HttpApiGroup, HttpApiSchema, OpenApi } from "effect/http-api"
import { PtyCreateInput, Pty as PtyRecord, PtyUpdateInput } from "#common/records/pty.ts"
import { ShellItem } from "#common/records/shell.ts"
import { BadRequest, badRequest } from "#server/http/error.ts"
import { Access } from "#server/http/front/access.ts"
import { PtyConnectAuthorization, PtyTickets } from "#server/http/front/ticket.ts"
import { InstanceContextMiddleware } from "#server/http/instance-context.ts"
import { api, operation } from "#server/http/route.ts"
import { serveTerminal } from "#server/http/terminal-socket.ts"
import { WebSockets } from "#server/http/web-sockets.ts"
import { requestedPlace, WorkspaceRoutingMiddleware, WorkspaceRoutingQuery } from "#server/http/workspace/routing.ts"
import { Pty, PtyNotFoundError } from "#server/project/pty/pty.ts"
import { Shell } from "#server/project/shell/shell.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"

const text = Schema.String
const query = WorkspaceRoutingQuery
const params = { ptyID: text }
const ptyPath = "/pty/:ptyID"

export const ptyNotFound = HttpApiSchema.status(404)(PtyNotFoundError)

/**
 * Carries a message for the caller, unlike the refusal of a WebSocket connection, whose declared
 * 403 has no body.
 */
export class PtyForbiddenError extends Schema.TaggedError<PtyForbiddenError>()(
  "PtyForbiddenError",
  { message: text },
  { httpApiStatus: 403 }
) {}

/**
 * Query values arrive as text. The pattern admits "-1", "0" or "120" but not "-2" or "1.5", so
 * connectTerminal can convert a cursor to a number without checking it. The keys also give
 * connectTerminal its parameter type, so a new option here becomes available there.
 */
export const TerminalQuery = {
  /** The position up to which the client has the output, in UTF-16 units. "-1" requests no old output. */
  cursor: Schema.optionalKey(text.check(Schema.isPattern(/^(?:-1|\d+)$/))),
  ticket: Schema.optionalKey(text),
  /** With "1", the client returns receipts, and output waits for them. */
  receipts: Schema.optionalKey(text)
}

/**
 * "create" also accepts a request without a body. Both middlewares are added after the endpoints
 * because they cover just those that are already in the group.
 */
export const PtyGroup = HttpApiGroup.make("pty")
  .add(
    HttpApiEndpoint.get("shells", "/pty/shells", {
      query,
      success: Schema.Array(ShellItem).annotate({ description: "List of shells" })
    }).annotateMerge(operation("pty.shells", "List available shells", "Get a list of available shells on the system.")),
    HttpApiEndpoint.get("list", "/pty", {
      query,
      success: Schema.Array(PtyRecord).annotate({ description: "List of sessions" })
    }).annotateMerge(
      operation(
        "pty.list",
        "List PTY sessions",
        "Get a list of all active pseudo-terminal (PTY) sessions managed by Kestrune."
      )
    ),
    HttpApiEndpoint.post("create", "/pty", {
      query,
      payload: [PtyCreateInput, HttpApiSchema.NoContent],
      success: PtyRecord.annotate({ description: "Created session" }),
      error: badRequest
    }).annotateMerge(
      operation(
        "pty.create",
        "Create PTY session",
        "Create a new pseudo-terminal (PTY) session for running shell commands and processes."
      )
    ),
    HttpApiEndpoint.get("get", ptyPath, {
      params,
      query,
      success: PtyRecord.annotate({ description: "Session info" }),
      error: ptyNotFound
    }).annotateMerge(
      operation(
        "pty.get",
        "Get PTY session",
        "Retrieve detailed information about a specific pseudo-terminal (PTY) session."
      )
    ),
    HttpApiEndpoint.put("update", ptyPath, {
      params,
      query,
      payload: PtyUpdateInput,
      success: PtyRecord.annotate({ description: "Updated session" }),
      error: ptyNotFound
    }).annotateMerge(
      operation("pty.update", "Update PTY session", "Update properties of an existing pseudo-terminal (PTY) session.")
    ),
    HttpApiEndpoint.delete("remove", ptyPath, {
      params,
      query,
      success: Schema.Boolean.annotate({ description: "Session removed" }),
      error: ptyNotFound
    }).annotateMerge(
      operation("pty.remove", "Remove PTY session", "Remove and terminate a specific pseudo-terminal (PTY) session.")
    ),
    HttpApiEndpoint.post("connectToken", `${ptyPath}/connect-token`, {
      params,
      query,
      success: Schema.Struct({ ticket: text }).annotate({ description: "WebSocket connect token" }),
      error: [PtyForbiddenError, ptyNotFound]
    }).annotateMerge(
      operation(
        "pty.connectToken",
        "Create PTY WebSocket token",
        "Create a short-lived ticket for opening a PTY WebSocket connection."
      )
    )
  )
  .middleware(InstanceContextMiddleware)
  .middleware(WorkspaceRoutingMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "pty", description: "Experimental HttpApi PTY routes." }))

/**
 * A group of its own, because PtyConnectAuthorization applies to a whole group and the other
 * terminal routes go without it. The query combines the routing fields with those for the
 * terminal.
 */
export const PtyConnectGroup = HttpApiGroup.make("pty-connect")
  .add(
    HttpApiEndpoint.get("connect", `${ptyPath}/connect`, {
      params,
      query: { ...query, ...TerminalQuery },
      success: Schema.Boolean.annotate({ description: "Connected session" }),
      error: [HttpApiError.ForbiddenNoContent, HttpApiError.NotFoundNoContent, HttpApiSchema.Empty(426)]
    }).annotateMerge(
      operation(
        "pty.connect",
        "Connect to PTY session",
        "Establish a WebSocket connection to interact with a pseudo-terminal (PTY) session in real-time."
      )
    )
  )
  .middleware(InstanceContextMiddleware)
  .middleware(WorkspaceRoutingMiddleware)
  .middleware(PtyConnectAuthorization)
  .annotateMerge(OpenApi.annotations({ title: "pty", description: "PTY websocket route." }))

/**
 * The handlers pass on to the terminal service and let PtyNotFoundError through, as the endpoints
 * declare it. "create" turns a missing body into an empty input and its failures into BadRequest,
 * with a folder field only if the error names a folder. "remove" answers true, since a failure
 * doesn't get that far.
 */
export const PtyHandlers = HttpApiBuilder.group(api.add(PtyGroup), "pty", (handlers) =>
  handlers.handleAll({
    shells: Effect.fn("PtyHttpApi.shells")(() => Effect.sync(() => Shell.list())),
    list: Effect.fn("PtyHttpApi.list")(() => Pty.use((ptys) => ptys.list())),
    create: Effect.fn("PtyHttpApi.create")(({ payload }) =>
      Pty.use((ptys) => ptys.create(payload ?? {})).pipe(
        Effect.mapError(
          ({ message, folder }) => new BadRequest({ message, kind: "Payload", ...(folder && { folder }) })
        )
      )
    ),
    get: Effect.fn("PtyHttpApi.get")(({ params }) => Pty.use((ptys) => ptys.get(params.ptyID))),
    update: Effect.fn("PtyHttpApi.update")(({ params, payload }) =>
      Pty.use((ptys) => ptys.update(params.ptyID, payload))
    ),
    remove: Effect.fn("PtyHttpApi.remove")(({ params }) =>
      Pty.use((ptys) => Effect.as(ptys.remove(params.ptyID), true))
    ),
    connectToken: Effect.fn("PtyHttpApi.connectToken")(({ params, request }) =>
      issueTicket(params.ptyID, request, requestedPlace)
    )
  })
)

type Request = HttpServerRequest.HttpServerRequest

/**
 * Checks the caller first, then the terminal, and issues the ticket last. A caller without the
 * header therefore gets 403 even for a terminal that doesn't exist. The place is passed as an
 * effect, which runs after both checks and lets a caller supply its own way of finding the
 * workspace.
 */
export const issueTicket = Effect.fnUntraced(function* (ptyID: string, request: Request, place: typeof requestedPlace) {
  // A foreign page may be able to use credentials that the browser remembers, but it can't send this header.
  if (request.headers["x-kestrune-ticket"] !== "1" || !(yield* Access).isOwnPage(request)) {
    return yield* new PtyForbiddenError({
      message: 'A ticket is only for the server\'s own pages, which send "x-kestrune-ticket: 1".'
    })
  }
  // The result isn't needed: the call fails with PtyNotFoundError for an unknown terminal, so no
  // ticket is issued for one.
  yield* Pty.use((ptys) => ptys.get(ptyID))
  const { workspace } = yield* place
  // Ties the ticket to a terminal, a folder and a workspace. The folder comes from the running
  // instance, not from the text of the request.
  const grant = { ptyID, directory: (yield* currentInstance).directory, workspace }
  return { ticket: yield* PtyTickets.use((tickets) => tickets.issue(grant)) }
})

export const PtyConnectHandlers = HttpApiBuilder.group(api.add(PtyConnectGroup), "pty-connect", (handlers) =>
  handlers.handle(
    "connect",
    Effect.fn("PtyHttpApi.connect")(({ params, query, request }) => connectTerminal(params.ptyID, query, request))
  )
)

/**
 * Admission comes before the lookup, so a caller who isn't admitted gets 403 and doesn't learn
 * whether the terminal exists. The socket is accepted last, while a refusal can still be sent as a
 * plain HTTP status.
 */
export const connectTerminal = Effect.fnUntraced(function* (
  ptyID: string,
  { ticket, cursor = "0", receipts }: { readonly [Name in keyof typeof TerminalQuery]?: string },
  request: Request
) {
  // A ticket, if given, decides alone: when it is rejected, being on an own page doesn't help. An
  // empty ticket counts as none. Consuming uses the ticket up, so a client needs a new one to
  // reconnect, even if a later step fails.
  const isAdmitted = ticket
    ? yield* PtyTickets.use((tickets) => tickets.consume(ticket))
    : // Browsers let any page open a WebSocket with the credentials that they remember.
      (yield* Access).isOwnPage(request)
  if (!isAdmitted) return yield* new HttpApiError.Forbidden({})

  // The endpoint declares a plain 404, so the service's own error, which names the terminal, is
  // replaced.
  const terminal = yield* Pty.use((ptys) => ptys.terminal(ptyID)).pipe(
    Effect.mapError(() => new HttpApiError.NotFound({}))
  )
  const sockets = yield* WebSockets
  // Without a cursor, the client gets the output from position 0. "4" continues after four units,
  // and "-1" stays -1, the request for no old output. Receipts are on only with exactly "1".
  const client = { cursor: Number(cursor), returnsReceipts: receipts === "1" }
  // The callback gets the terminal found above, so the lookup isn't repeated once the socket is
  // open.
  const isAccepted = yield* sockets.accept(request, (socket) => serveTerminal(socket, terminal, client))
  // An accepted connection returns true, the endpoint's success value. Otherwise the answer is
  // 426, with the header that names the protocol to switch to, as for a plain GET request.
  return isAccepted || HttpServerResponse.empty({ status: 426, headers: { upgrade: "websocket" } })
})
