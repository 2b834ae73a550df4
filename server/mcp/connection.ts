// Connects one server. This module brings the client library with it, so it is imported at its first use.

import { resolve } from "node:path"
import { type OAuthClientProvider, UnauthorizedError } from "@modelcontextprotocol/sdk/client/auth.js"
import { Client } from "@modelcontextprotocol/sdk/client/index.js"
import { SSEClientTransport } from "@modelcontextprotocol/sdk/client/sse.js"
import { StreamableHTTPClientTransport, StreamableHTTPError } from "@modelcontextprotocol/sdk/client/streamableHttp.js"
import type { Transport } from "@modelcontextprotocol/sdk/shared/transport.js"
import {
  type LoggingMessageNotification,
  LoggingMessageNotificationSchema,
  ResourceListChangedNotificationSchema,
  ToolListChangedNotificationSchema
} from "@modelcontextprotocol/sdk/types.js"
import { Effect, type Scope } from "effect"
import type { McpConfig, McpLocalConfig, McpRemoteConfig } from "#common/config/server.ts"
import type { McpStatus } from "#common/mcp.ts"
import { listTools } from "#server/mcp/catalog.ts"
import { attempt, McpError } from "#server/mcp/error.ts"
import { fetchSharingRefreshes } from "#server/mcp/oauth/refresh.ts"
import { ProcessTransport } from "#server/mcp/stdio.ts"
import { isDirectory } from "#server/runtime/file/file-util.ts"
import { version } from "#server/runtime/version.ts"

interface ConnectInput {
  readonly name: string
  readonly config: McpConfig
  readonly directory: string
  /** For each transport, and for each page of tools. */
  readonly timeoutMs: number
  readonly authProvider: OAuthClientProvider | undefined
  readonly watcher: Watcher
}

/** Hears of every client from its first moment, also of those that never get connected. */
export interface Watcher {
  readonly closed: (client: Client) => void
  readonly toolsChanged: (client: Client) => void
  readonly resourcesChanged: () => void
  readonly logged: (notice: LoggingMessageNotification["params"]) => void
}

/** A connected client with its tools, which ends with the scope; or else the server's status. */
export const createConnection = Effect.fnUntraced(function* (input: ConnectInput) {
  const { config, name, timeoutMs } = input
  const client = yield* config.type === "local" ? connectLocal(config, input) : connectRemote(config, input)
  const defs = yield* listTools(client, timeoutMs).pipe(
    Effect.tapError(({ message }) => Effect.logWarning("failed to get tools", { clientName: name, error: message })),
    Effect.mapError(() => failed("Failed to get tools"))
  )
  return { client, defs }
})

const connectLocal = Effect.fnUntraced(function* (config: McpLocalConfig, input: ConnectInput) {
  const cwd = resolve(input.directory, config.cwd ?? ".")
  // The system would blame the program for it.
  if (!(yield* Effect.promise(() => isDirectory(cwd)))) return yield* Effect.fail(failed(`No such directory: ${cwd}`))
  const transport = new ProcessTransport(config.command, { cwd, env: { ...config.environment } })
  return yield* Effect.mapError(open(transport, input.timeoutMs, input.watcher), ({ message }) =>
    failed(`${message}\n${transport.lastWords()}`.trim())
  )
})

const connectRemote = Effect.fnUntraced(function* (config: McpRemoteConfig, input: ConnectInput) {
  const { name, authProvider, timeoutMs, watcher } = input
  const url = yield* Effect.mapError(remoteUrl(name, config), ({ message }) => failed(message))
  const over = (transport: Transport) =>
    Effect.mapError(open(transport, timeoutMs, watcher), (error) => remoteStatus(error, authProvider !== undefined))
  const options = httpOptions(config, authProvider)
  return yield* Effect.catchIf(
    over(new StreamableHTTPClientTransport(url, options) as Transport),
    ({ status }) => status === "failed",
    () => over(new SSEClientTransport(url, options))
  )
})

function remoteStatus({ cause, message }: McpError, hasProvider: boolean): McpStatus {
  // The library reports a server that registers no clients by a plain error, which doesn't mention OAuth.
  const isAboutAuth = hasProvider && /OAuth|dynamic client registration/.test(message)
  if (!(cause instanceof UnauthorizedError) && !isAboutAuth) return failed(message)
  if (!/registration|client_id/.test(message)) return { status: "needs_auth" }
  const error = "Server does not support dynamic client registration. Please provide clientId in config."
  return { status: "needs_client_registration", error }
}

/** Whether a remote server has not carried out a request because it knows its sign-in or its session no more. */
export function isTurnedAway({ cause }: McpError, client: Client) {
  if (cause instanceof UnauthorizedError) return true
  if (!(cause instanceof StreamableHTTPError) || client.transport?.sessionId === undefined) return false
  // The protocol asks for 404; servers that follow the library's examples answer 400.
  return cause.code === 404 || (cause.code === 400 && /session/i.test(cause.message))
}

/**
 * Knocks at a remote server, so that the library begins an authorization with the provider. Gives the exchange of the
 * code for tokens, or nothing when the server lets us in as we are.
 */
export const beginAuthorization = Effect.fnUntraced(function* (
  url: URL,
  config: McpRemoteConfig,
  authProvider: OAuthClientProvider
) {
  const transport = new StreamableHTTPClientTransport(url, httpOptions(config, authProvider))
  // The closed transport still knows what the server has told it of its authorization server.
  const exchange = (code: string) => attempt(() => transport.finishAuth(code)).pipe(within(authorizationStepMs))
  return yield* Effect.scoped(open(transport as Transport, authorizationStepMs)).pipe(
    Effect.as(undefined),
    Effect.catch((error) => (error.cause instanceof UnauthorizedError ? Effect.succeed(exchange) : error))
  )
})

/** Discovery and registration take several requests. */
const authorizationStepMs = 60_000

/** Also refuses what `fetch` would refuse: its message would show the password or the header's value. */
export function remoteUrl(name: string, config: McpRemoteConfig): Effect.Effect<URL, McpError> {
  const url = URL.parse(config.url)
  if (url === null || !/^https?:$/.test(url.protocol) || url.username || url.password) {
    return new McpError({ message: `Invalid MCP URL for "${name}"` })
  }
  const check = ([header, value]: [string, string]) =>
    Effect.try({
      try: () => new Headers([[header, value]]),
      catch: () => new McpError({ message: `Invalid header "${header}" for MCP server "${name}"` })
    })
  return Effect.as(Effect.forEach(Object.entries(config.headers ?? {}), check), url)
}

const httpOptions = ({ headers }: McpRemoteConfig, authProvider: OAuthClientProvider | undefined) => ({
  fetch: fetchSharingRefreshes,
  ...(authProvider !== undefined && { authProvider }),
  ...(headers !== undefined && { requestInit: { headers } })
})

/** A client serves one transport only, so each try has its own. */
const open = Effect.fnUntraced(function* (
  transport: Transport,
  timeout: number,
  watcher?: Watcher
): Effect.fn.Return<Client, McpError, Scope.Scope> {
  const client = new Client({ name: "kestrune", version })
  if (watcher !== undefined) watch(client, watcher)
  const close = Effect.ignore(
    attempt(() => transport.close()),
    { log: "Debug" }
  )
  yield* Effect.addFinalizer(() => close)
  yield* attempt(() => client.connect(transport, { timeout })).pipe(
    within(timeout),
    Effect.tapError(() => close)
  )
  return client
})

function watch(client: Client, watcher: Watcher) {
  client.onclose = () => watcher.closed(client)
  client.setNotificationHandler(LoggingMessageNotificationSchema, ({ params }) => watcher.logged(params))
  client.setNotificationHandler(ToolListChangedNotificationSchema, () => watcher.toolsChanged(client))
  client.setNotificationHandler(ResourceListChangedNotificationSchema, watcher.resourcesChanged)
}

const within =
  (ms: number) =>
  <A>(work: Effect.Effect<A, McpError>) =>
    Effect.timeoutOrElse(work, { duration: ms, orElse: () => new McpError({ message: timedOut(ms) }) })

const timedOut = (ms: number) => `Timed out after ${ms} ms. "timeout" in the server's configuration allows it more.`

const failed = (error: string): McpStatus => ({ status: "failed", error })
