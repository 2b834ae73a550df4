// Connects to a server. Loaded on first use, because it imports the client library.

import { resolve } from "node:path"
import { auth, type OAuthClientProvider, UnauthorizedError } from "@modelcontextprotocol/sdk/client/auth.js"
import { Client } from "@modelcontextprotocol/sdk/client/index.js"
import { SSEClientTransport } from "@modelcontextprotocol/sdk/client/sse.js"
import { StreamableHTTPClientTransport, StreamableHTTPError } from "@modelcontextprotocol/sdk/client/streamableHttp.js"
import type { FetchLike, Transport } from "@modelcontextprotocol/sdk/shared/transport.js"
import {
  type LoggingMessageNotification,
  LoggingMessageNotificationSchema,
  ResourceListChangedNotificationSchema,
  ToolListChangedNotificationSchema
} from "@modelcontextprotocol/sdk/types.js"
import { Effect, type Scope } from "effect"
import type { McpConfig, McpLocalConfig, McpRemoteConfig } from "#common/records/config/server.ts"
import type { McpStatus } from "#common/records/mcp.ts"
import { listTools } from "#server/mcp/catalog.ts"
import { McpError, timeoutMessage, tryMcpCall } from "#server/mcp/error.ts"
import { ProcessTransport } from "#server/mcp/stdio.ts"
import { fetchWithoutTimeout } from "#server/runtime/fetch-without-timeout.ts"
import { isDirectory } from "#server/runtime/file/file-util.ts"
import { version } from "#server/runtime/version.ts"

interface ConnectInput {
  readonly name: string
  readonly config: McpConfig
  readonly directory: string
  /** Applies to each transport that is tried, and to each page of tools. */
  readonly timeoutMs: number
  readonly authProvider: OAuthClientProvider | undefined
  readonly watcher: Watcher
}

/** Receives events of every client from its creation on, even if it never gets connected. */
export interface Watcher {
  readonly onClosed: (client: Client) => void
  readonly onToolsChanged: (client: Client) => void
  readonly onResourcesChanged: () => void
  readonly onLogged: (notice: LoggingMessageNotification["params"]) => void
}

/** Returns a connected client with its tools. Fails with the server's status. Closing the scope ends the connection. */
export const createConnection = Effect.fnUntraced(function* (input: ConnectInput) {
  const { config, name, timeoutMs } = input
  const client = yield* config.type === "local" ? connectLocal(config, input) : connectRemote(config, input)
  const defs = yield* listTools(client, timeoutMs).pipe(
    Effect.tapError(({ message }) => Effect.logWarning("failed to get tools", { clientName: name, error: message })),
    Effect.mapError((error) => {
      // Some servers answer openly at first, and want a sign-in for their tools.
      const status = remoteStatus(error, input.authProvider !== undefined)
      return status.status === "failed" ? failedStatus("Failed to get tools") : status
    })
  )
  return { client, defs }
})

const connectLocal = Effect.fnUntraced(function* (config: McpLocalConfig, input: ConnectInput) {
  const cwd = resolve(input.directory, config.cwd ?? ".")
  // Checked first, because the system's error would say that the program is missing.
  if (!(yield* Effect.promise(() => isDirectory(cwd))))
    return yield* Effect.fail(failedStatus(`No such directory: ${cwd}`))
  const transport = new ProcessTransport(config.command, { cwd, env: { ...config.environment } })
  return yield* Effect.mapError(openClient(transport, input.timeoutMs, input.watcher), ({ message }) =>
    failedStatus(`${message}\n${transport.stderrTail()}`.trim())
  )
})

const connectRemote = Effect.fnUntraced(function* (config: McpRemoteConfig, input: ConnectInput) {
  const { name, authProvider, timeoutMs, watcher } = input
  const url = yield* Effect.mapError(remoteUrl(name, config), ({ message }) => failedStatus(message))
  const connectOver = (transport: Transport) =>
    Effect.mapError(openClient(transport, timeoutMs, watcher), (error) =>
      remoteStatus(error, authProvider !== undefined)
    )
  const options = httpOptions(config, authProvider)
  return yield* Effect.catchIf(
    connectOver(new StreamableHTTPClientTransport(url, options) as Transport),
    ({ status }) => status === "failed",
    () => connectOver(new SSEClientTransport(url, options))
  )
})

function remoteStatus({ cause, message }: McpError, hasProvider: boolean): McpStatus {
  // If a server doesn't support client registration, the library throws a plain error that doesn't mention OAuth.
  const isAboutAuth = hasProvider && /OAuth|dynamic client registration/.test(message)
  if (!(cause instanceof UnauthorizedError) && !isAboutAuth) return failedStatus(message)
  if (!/registration|client_id/.test(message)) return { status: "needs_auth" }
  const error = "Server does not support dynamic client registration. Please provide clientId in config."
  return { status: "needs_client_registration", error }
}

export const needsSignIn = ({ cause }: Pick<McpError, "cause">) => cause instanceof UnauthorizedError

/**
 * Whether a remote server has rejected a request without processing it, because the sign-in or the session has expired.
 */
export function needsReconnect({ cause }: McpError, client: Client) {
  if (needsSignIn({ cause })) return true
  if (!(cause instanceof StreamableHTTPError) || client.transport?.sessionId === undefined) return false
  // The protocol requires status 404. Servers based on the library's examples send 400.
  return cause.code === 404 || (cause.code === 400 && /session/i.test(cause.message))
}

/**
 * Connects to a remote server and asks for its tools, so that the library starts the authorization with the provider.
 * Returns a function that exchanges the code for tokens, or undefined if the server requires no sign-in. If it only does
 * so for calls, `isForCalls` starts the authorization.
 */
export const beginAuthorization = Effect.fnUntraced(function* (
  url: URL,
  config: McpRemoteConfig,
  authProvider: OAuthClientProvider,
  isForCalls: boolean
) {
  const transport = new StreamableHTTPClientTransport(url, {
    ...httpOptions(config, authProvider),
    fetch: withoutNotifications(url)
  })
  // The closed transport still has the authorization server's details.
  const exchange = (code: string) => tryMcpCall(() => transport.finishAuth(code)).pipe(withTimeout(authorizationStepMs))
  const listOnce = Effect.flatMap(openClient(transport as Transport, authorizationStepMs), (client) =>
    listTools(client, authorizationStepMs)
  )
  const isSignInNeeded = yield* Effect.scoped(listOnce).pipe(
    Effect.as(false),
    Effect.catchIf(needsSignIn, () => Effect.succeed(true))
  )
  if (isSignInNeeded) return exchange
  if (!isForCalls) return undefined
  const outcome = yield* withTimeout(authorizationStepMs)(
    tryMcpCall(() => auth(authProvider, { serverUrl: url, fetchFn: fetchSharingRefreshes }))
  )
  return outcome === "REDIRECT" ? exchange : undefined
})

/** Discovery and registration take several requests. */
const authorizationStepMs = 60_000

/** Also rejects headers that `fetch` would reject, because its error message would contain their values. */
export function remoteUrl(name: string, config: McpRemoteConfig): Effect.Effect<URL, McpError> {
  const url = URL.parse(config.url)
  if (url === null || !/^https?:$/.test(url.protocol) || url.username || url.password) {
    return new McpError({ message: `Invalid MCP URL for "${name}"` })
  }
  const checkHeader = ([header, value]: [string, string]) =>
    Effect.try({
      try: () => new Headers([[header, value]]),
      catch: () => new McpError({ message: `Invalid header "${header}" for MCP server "${name}"` })
    })
  return Effect.as(Effect.forEach(Object.entries(config.headers ?? {}), checkHeader), url)
}

const httpOptions = ({ headers }: McpRemoteConfig, authProvider: OAuthClientProvider | undefined) => ({
  fetch: fetchSharingRefreshes,
  ...(authProvider !== undefined && { authProvider }),
  ...(headers !== undefined && { requestInit: { headers } })
})

/** A client works with one transport only, so each attempt creates its own. */
const openClient = Effect.fnUntraced(function* (
  transport: Transport,
  timeout: number,
  watcher?: Watcher
): Effect.fn.Return<Client, McpError, Scope.Scope> {
  const client = new Client({ name: "kestrune", version })
  if (watcher !== undefined) watch(client, watcher)
  const close = Effect.ignore(
    tryMcpCall(() => transport.close()),
    { log: "Debug" }
  )
  yield* Effect.addFinalizer(() => close)
  yield* tryMcpCall(() => client.connect(transport, { timeout })).pipe(
    withTimeout(timeout),
    Effect.tapError(() => close)
  )
  return client
})

function watch(client: Client, watcher: Watcher) {
  client.onclose = () => watcher.onClosed(client)
  client.setNotificationHandler(LoggingMessageNotificationSchema, ({ params }) => watcher.onLogged(params))
  client.setNotificationHandler(ToolListChangedNotificationSchema, () => watcher.onToolsChanged(client))
  client.setNotificationHandler(ResourceListChangedNotificationSchema, watcher.onResourcesChanged)
}

const withTimeout =
  (ms: number) =>
  <A>(work: Effect.Effect<A, McpError>) =>
    Effect.timeoutOrElse(work, { duration: ms, orElse: () => new McpError({ message: timeoutMessage(ms) }) })

const failedStatus = (error: string): McpStatus => ({ status: "failed", error })

/** Long enough for requests that have read the old tokens before the new ones were stored. */
const refreshSharingMs = 5000

const recentRefreshes = new Map<string, Promise<Response>>()

/**
 * Gives identical refresh requests the response of the first one. Many servers accept a refresh token only once, and
 * revoke the sign-in if it is used again. The client library sends it after every 401 response: for several concurrent
 * calls, and for each open folder.
 */
const fetchSharingRefreshes: FetchLike = async (url, init) => {
  const body = init?.body
  if (!(body instanceof URLSearchParams) || body.get("grant_type") !== "refresh_token")
    return await fetchAnswer(url, init)
  const key = `${url} ${body}`
  if (!recentRefreshes.has(key)) {
    recentRefreshes.set(key, fetchAnswer(url, init))
    setTimeout(() => recentRefreshes.delete(key), refreshSharingMs).unref()
  }
  return (await recentRefreshes.get(key)!).clone()
}

/**
 * Refuses the stream of a server's notifications. If it needed a sign-in too, the library would start a second
 * authorization beside the first, and replace its secrets.
 */
const withoutNotifications =
  ({ href }: URL): FetchLike =>
  async (url, init) =>
    init?.method === "GET" && String(url) === href
      ? new Response(null, { status: 405 })
      : await fetchSharingRefreshes(url, init)

/** Returns an instance of Node's own `Response`, which the client library requires. `fetchWithoutTimeout` doesn't return one. */
const fetchAnswer: FetchLike = async (url, init) => {
  const { body, status, statusText, headers } = await fetchWithoutTimeout(url, init)
  return new Response(body, { status, statusText, headers })
}
