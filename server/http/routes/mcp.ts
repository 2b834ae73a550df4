// Routes for MCP servers: their status, connecting and disconnecting, and sign-ins.

import { Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiError, HttpApiGroup, HttpApiSchema, OpenApi } from "effect/http-api"
import { McpConfig } from "#common/records/config/server.ts"
import { McpAuthStart, McpResource, McpStatus, McpStatusMap } from "#common/records/mcp.ts"
import { Config } from "#server/config/config.ts"
import { BadRequest, badRequest } from "#server/http/error.ts"
import { InstanceContextMiddleware } from "#server/http/instance-context.ts"
import { api, operation } from "#server/http/route.ts"
import { WorkspaceRoutingMiddleware, WorkspaceRoutingQuery } from "#server/http/workspace/routing.ts"
import type { McpError, McpNotFoundError } from "#server/mcp/error.ts"
import { MCP } from "#server/mcp/mcp.ts"

/**
 * These three are shared by the endpoints. The key in `params` has to match the ":name" segment of
 * their paths.
 */
const query = WorkspaceRoutingQuery
const text = Schema.String
const params = { name: text }

/**
 * The HTTP form of the MCP service's own not-found error, which `unknownServer` translates into
 * this one. The annotation sets the status to 404.
 */
class McpServerNotFoundError extends Schema.TaggedError<McpServerNotFoundError>()(
  "McpServerNotFoundError",
  { name: text, message: text },
  { httpApiStatus: 404 }
) {}

/**
 * A plain struct without a tag, so the body is just {"error": "..."}. `requireOAuth` fails with an
 * object of this shape, and the two must be changed together: an error that fits no declared
 * schema wouldn't get this status.
 */
const UnsupportedOAuthError = Schema.Struct({ error: text })
  .annotate({ identifier: "McpUnsupportedOAuthError" })
  .pipe(HttpApiSchema.status(400))

/**
 * Used by both routes that end a sign-in: the callback with a code and the one that runs the whole
 * flow.
 */
const signedIn = McpStatus.annotate({ description: "OAuth authentication completed" })

/**
 * Each `error` list mirrors what its handler can fail with. The routes that go through
 * `requireOAuth` list UnsupportedOAuthError; `authCallback` doesn't, since it calls `finishAuth`
 * directly.
 */
export const McpGroup = HttpApiGroup.make("mcp")
  .add(
    HttpApiEndpoint.get("status", "/mcp", {
      query: { ...query, wait: Schema.optionalKey(Schema.Boolean) },
      success: McpStatusMap.annotate({ description: "MCP server status" })
    }).annotateMerge(
      operation(
        "mcp.status",
        "Get MCP status",
        'Waits until each server has been tried once; with "wait=false", those that still start are "pending".'
      )
    ),
    HttpApiEndpoint.post("add", "/mcp", {
      query,
      payload: Schema.Struct({ name: text, config: McpConfig }),
      success: McpStatusMap.annotate({ description: "MCP server added successfully" }),
      error: HttpApiError.BadRequestNoContent
    }).annotateMerge(operation("mcp.add", "Add MCP server")),
    HttpApiEndpoint.post("authStart", "/mcp/:name/auth", {
      params,
      query,
      success: McpAuthStart.annotate({ description: "OAuth flow started" }),
      error: [UnsupportedOAuthError, badRequest, McpServerNotFoundError]
    }).annotateMerge(operation("mcp.auth.start", "Start MCP OAuth")),
    HttpApiEndpoint.post("authCallback", "/mcp/:name/auth/callback", {
      params,
      query,
      payload: Schema.Struct({ code: text }),
      success: signedIn,
      error: [badRequest, McpServerNotFoundError]
    }).annotateMerge(operation("mcp.auth.callback", "Complete MCP OAuth")),
    HttpApiEndpoint.post("authAuthenticate", "/mcp/:name/auth/authenticate", {
      params,
      query,
      success: signedIn,
      error: [UnsupportedOAuthError, badRequest, McpServerNotFoundError]
    }).annotateMerge(operation("mcp.auth.authenticate", "Authenticate MCP OAuth")),
    HttpApiEndpoint.delete("authRemove", "/mcp/:name/auth", {
      params,
      query,
      success: Schema.Struct({ success: Schema.Literal(true) }).annotate({ description: "OAuth credentials removed" }),
      error: McpServerNotFoundError
    }).annotateMerge(operation("mcp.auth.remove", "Remove MCP OAuth")),
    HttpApiEndpoint.post("connect", "/mcp/:name/connect", {
      params,
      query,
      success: Schema.Boolean.annotate({ description: "MCP server connected successfully" }),
      error: McpServerNotFoundError
    }).annotateMerge(OpenApi.annotations({ identifier: "mcp.connect", description: "Connect an MCP server." })),
    HttpApiEndpoint.post("disconnect", "/mcp/:name/disconnect", {
      params,
      query,
      success: Schema.Boolean.annotate({ description: "MCP server disconnected successfully" }),
      error: McpServerNotFoundError
    }).annotateMerge(OpenApi.annotations({ identifier: "mcp.disconnect", description: "Disconnect an MCP server." })),
    HttpApiEndpoint.get("resources", "/experimental/resource", {
      query,
      success: Schema.Record(text, McpResource).annotate({ description: "MCP resources" })
    }).annotateMerge(operation("experimental.resource.list", "Get MCP resources"))
  )
  .middleware(InstanceContextMiddleware)
  .middleware(WorkspaceRoutingMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "mcp", description: "Experimental HttpApi MCP routes." }))

/**
 * For `status`, only an explicit "wait=false" takes the immediate answer; a missing `wait` behaves
 * like true. The sign-in handlers use `signInFailures`, while removing, connecting and
 * disconnecting translate just the unknown server, the one error they declare.
 */
export const McpHandlers = HttpApiBuilder.group(api.add(McpGroup), "mcp", (handlers) =>
  handlers.handleAll({
    status: Effect.fn("McpHttpApi.status")(({ query: { wait } }) =>
      MCP.use((mcp) => (wait === false ? mcp.currentStatus() : mcp.status()))
    ),
    add: Effect.fn("McpHttpApi.add")(function* ({ payload: { name, config } }) {
      // Checked before `add`, so a refused server is neither registered nor started. Yielding the
      // error ends the handler with an empty 400 response.
      if (yield* isReservedForDesktop(name)) return yield* new HttpApiError.BadRequest()
      return yield* MCP.use((mcp) => mcp.add(name, config))
    }),
    authStart: Effect.fn("McpHttpApi.authStart")(({ params: { name } }) =>
      Effect.flatMap(requireOAuth(name), (mcp) => Effect.catchTags(mcp.startAuth(name), signInFailures))
    ),
    authCallback: Effect.fn("McpHttpApi.authCallback")(({ params: { name }, payload: { code } }) =>
      MCP.use((mcp) => mcp.finishAuth(name, code)).pipe(Effect.catchTags(signInFailures))
    ),
    authAuthenticate: Effect.fn("McpHttpApi.authAuthenticate")(({ params: { name } }) =>
      Effect.flatMap(requireOAuth(name), (mcp) => Effect.catchTags(mcp.authenticate(name), signInFailures))
    ),
    authRemove: Effect.fn("McpHttpApi.authRemove")(({ params: { name } }) =>
      MCP.use((mcp) => mcp.removeAuth(name)).pipe(
        Effect.as({ success: true as const }),
        Effect.catchTags(unknownServer)
      )
    ),
    connect: Effect.fn("McpHttpApi.connect")(({ params: { name } }) =>
      MCP.use((mcp) => mcp.connect(name)).pipe(Effect.as(true), Effect.catchTags(unknownServer))
    ),
    disconnect: Effect.fn("McpHttpApi.disconnect")(({ params: { name } }) =>
      MCP.use((mcp) => mcp.disconnect(name)).pipe(Effect.as(true), Effect.catchTags(unknownServer))
    ),
    resources: Effect.fn("McpHttpApi.resources")(() => MCP.use((mcp) => mcp.resources()))
  })
)

/**
 * The keys are the tags that `catchTags` looks for; errors with other tags pass through unchanged.
 * It has to stand above `signInFailures`, which spreads it while the module loads.
 */
const unknownServer = {
  "MCP.NotFoundError": ({ name }: McpNotFoundError) =>
    Effect.fail(new McpServerNotFoundError({ name, message: `MCP server not found: ${name}` }))
}

/**
 * Adds a 400 with the service's message for a sign-in that fails, and keeps the 404 for an unknown
 * server.
 */
const signInFailures = {
  ...unknownServer,
  "MCP.Error": ({ message }: McpError) => Effect.fail(new BadRequest({ message }))
}

/**
 * Returns the MCP service, so the caller goes on with it and needs no second lookup. An unknown
 * name fails with 404 before the question of OAuth support can lead to a 400.
 */
const requireOAuth = Effect.fnUntraced(function* (name: string) {
  const mcp = yield* MCP
  if (yield* Effect.catchTags(mcp.supportsOAuth(name), unknownServer)) return mcp
  return yield* Effect.fail({ error: `MCP server ${name} does not support OAuth` })
})

/** Permissions for the desktop's computer-use server are stored by its name, so no other program may use that name. */
const isReservedForDesktop = Effect.fnUntraced(function* (name: string) {
  // Read at each call, so the current value of the environment counts.
  const program = process.env["QUORVEL_COMPUTER_USE_PATH"]
  // The cheap tests come first: for other names, or without the variable, the configuration isn't
  // loaded.
  if (!program || name !== "open-computer-use") return false
  const entry = (yield* Config.use((config) => config.get())).mcp?.[name]
  // A missing entry has no type and so ends here too. A missing `enabled` counts as enabled, since
  // only an explicit false is excluded.
  if (entry?.type !== "local" || entry.enabled === false) return false
  // The name is reserved only while the configured command is exactly the desktop's own. With the
  // variable set to /opt/tool, ["/opt/tool", "mcp"] gives true, but a third argument or another
  // program gives false, and then `add` accepts the name.
  return entry.command.length === 2 && entry.command[0] === program && entry.command[1] === "mcp"
})
