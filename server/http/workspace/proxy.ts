// Forwards a request to the agent server of a workspace, and returns its response.

import { Effect, Stream } from "effect"
import { HttpServerRequest, HttpServerResponse } from "effect/http"
import type { WebSocket } from "ws"
import { directoryHeader, workspaceHeader } from "#common/client/hooks.ts"
import type { Workspace } from "#common/records/workspace.ts"
import { WebSockets } from "#server/http/web-sockets.ts"
import { readState, stateHeader } from "#server/http/workspace/state-header.ts"
import type { RemoteTarget } from "#server/project/workspace/remote.ts"
import { WorkspaceService } from "#server/project/workspace/workspace.ts"
import { fetchWithoutTimeout } from "#server/runtime/fetch-without-timeout.ts"

/** Hop-by-hop headers, which are valid for one connection only. */
const hopHeaders = [
  "connection",
  "keep-alive",
  "proxy-authenticate",
  "proxy-authorization",
  "te",
  "trailer",
  "transfer-encoding",
  "upgrade",
  "content-length"
]
/** Credentials and origin for this server, which are invalid for the other one. */
const ownHeaders = ["authorization", "cookie", "host", "origin", "referer", "accept-encoding"]
/**
 * Expects lower-case names. The `sec-` headers include those of the client's own WebSocket
 * handshake; the `ws` client creates new ones for the second connection.
 */
const isExcludedFromRequest = (name: string) =>
  ownHeaders.includes(name) || name.startsWith("sec-") || name === directoryHeader || name === workspaceHeader
/** The body is already decoded, and its type is set separately. */
const isExcludedFromAnswer = (name: string) =>
  name === "content-encoding" || name === "content-type" || name.startsWith("access-control-")

/** Returns undefined if the other server can't be reached. */
export const proxyRemote = Effect.fn("Workspace.proxy")(function* (workspace: Workspace, target: RemoteTarget) {
  const workspaces = yield* WorkspaceService
  const request = yield* HttpServerRequest.HttpServerRequest
  const { id: workspaceID } = workspace
  const url = workspaceProxyURL(target.url, request.url)
  const headers = { ...forwardableHeaders(Object.entries(request.headers), isExcludedFromRequest), ...target.headers }
  if (request.headers["upgrade"]?.toLowerCase() === "websocket") return yield* proxyWebSocket(request, url, headers)

  const hasNoBody = request.method === "GET" || request.method === "HEAD"
  // The body is read completely before it is sent. GET and HEAD skip this because `fetch` rejects
  // a body for them.
  const body = hasNoBody ? undefined : new Uint8Array(yield* Effect.orDie(request.arrayBuffer))
  // One controller serves the request, the wait for the state and the streamed body. The signal
  // that `tryPromise` offers isn't used, so interruption has to call `abort` explicitly.
  const controller = new AbortController()
  const abort = Effect.sync(() => controller.abort())
  const sendRequest = Effect.tryPromise(() =>
    fetchWithoutTimeout(url, {
      method: request.method,
      headers,
      redirect: "manual",
      signal: controller.signal,
      ...(body?.length && { body })
    })
  )
  // Interruption is part of normal use: forward.ts races this effect against the loss of the
  // workspace's connection. A failed request becomes undefined, which lets the caller choose
  // between an error and its own copy.
  const response = yield* Effect.onInterrupt(
    Effect.orElseSucceed(sendRequest, () => undefined),
    () => abort
  )
  if (response === undefined) return undefined

  const { status, statusText } = response
  const responseHeaders = forwardableHeaders([...response.headers], isExcludedFromAnswer)
  // An error is read as text rather than streamed so that its start can be logged. The client
  // still receives the whole text, and no state is awaited.
  if (status >= 500) {
    const text = yield* Effect.orElseSucceed(
      Effect.tryPromise(() => response.text()),
      () => ""
    )
    const details = { url, method: request.method, status, body: text.slice(0, 2000) }
    yield* Effect.logError("workspace proxy upstream error", details)
    const contentType = response.headers.get("content-type") ?? "application/json"
    return HttpServerResponse.text(text, { status, statusText, headers: responseHeaders, contentType })
  }

  const state = readState(response.headers.get(stateHeader))
  if (state !== undefined) {
    yield* Effect.logInfo("waiting for state", { workspaceID, state })
    // Holds the response back until this server has caught up with the state that the other one
    // reported, since forward.ts leaves some later requests to the local copy. On failure the
    // unread body is aborted and the client gets a 503, although the other server has already
    // answered the request.
    const syncResult = yield* Effect.result(Effect.onInterrupt(workspaces.waitForSync(workspace, state), () => abort))
    if (syncResult._tag === "Failure") {
      controller.abort()
      return unavailableResponse(syncResult.failure.message)
    }
    yield* Effect.logInfo("state fully synced", { workspaceID })
  }
  if (response.body === null) return HttpServerResponse.empty({ status, statusText, headers: responseHeaders })
  const stream = response.body as ReadableStream<Uint8Array>
  // If the connection breaks, so does this one: a response that simply ended would look complete.
  const bytes = Stream.fromReadableStream({ evaluate: () => stream, onError: (error) => error })
  // `ensuring` also runs when the client leaves early, which ends the request to the other server.
  // After a complete body the abort has no effect.
  return HttpServerResponse.stream(Stream.ensuring(bytes, abort), {
    status,
    statusText,
    headers: responseHeaders,
    contentType: response.headers.get("content-type") ?? "application/octet-stream"
  })
})

function forwardableHeaders(
  headers: readonly (readonly [string, string | undefined])[],
  isExcluded: (name: string) => boolean
): Readonly<Record<string, string>> {
  const [, connection = ""] = headers.find(([name]) => name === "connection") ?? []
  // The `connection` header can name further headers for this hop: `keep-alive, X-Trace` also
  // excludes `x-trace`. The names in `headers` must already be lower-case to match.
  const excludedHeaders = new Set([...hopHeaders, ...connection.toLowerCase().split(/\s*,\s*/)])
  const forwardedHeaders = headers.flatMap(([name, value]) =>
    value === undefined || excludedHeaders.has(name) || isExcluded(name) ? [] : [[name, value] as const]
  )
  return Object.fromEntries(forwardedHeaders)
}

/**
 * Returns the address on the other server. Parameters for the folder and the password are removed, since the other
 * server has its own.
 */
function workspaceProxyURL(target: string, requested: string) {
  const { pathname, search, hash } = new URL(requested, "http://localhost")
  const url = new URL(target)
  // A target path `/base/` and a requested `/session` give `/base/session`, without a doubled
  // slash.
  url.pathname = url.pathname.replace(/\/+$/, "") + pathname
  url.search = search
  url.hash = hash
  // `searchParams` compares decoded names, so `location%5Bdirectory%5D` is removed as well.
  for (const name of excludedParameters) url.searchParams.delete(name)
  return url.href
}

const excludedParameters = ["workspace", "directory", "location[workspace]", "location[directory]", "auth_token"]

const unavailableResponse = (message: string) => HttpServerResponse.text(message, { status: 503 })

const proxyWebSocket = Effect.fnUntraced(function* (
  request: HttpServerRequest.HttpServerRequest,
  url: string,
  headers: Readonly<Record<string, string>>
) {
  const sockets = yield* WebSockets
  const { WebSocket } = yield* Effect.promise(() => import("ws"))
  // The names go to the constructor because `headers` has lost the client's `sec-` headers. The
  // filter turns a missing header into an empty list instead of one empty name.
  const protocols = (request.headers["sec-websocket-protocol"] ?? "").split(/\s*,\s*/).filter(Boolean)
  yield* sockets.accept(request, (client) => {
    // Only the leading `http` is replaced, so `https` becomes `wss`.
    const remote = new WebSocket(url.replace(/^http/, "ws"), protocols, { headers })
    relayMessages(client, remote)
  })
  return HttpServerResponse.empty()
})

/** Forwards messages in both directions. Those of the client are queued until the other connection is open. */
function relayMessages(client: WebSocket, remote: WebSocket) {
  const queuedMessages: [Buffer, boolean][] = []
  client.on("message", (data: Buffer, binary) => {
    // Text also arrives as a Buffer, so the `binary` flag must travel along to keep the frame
    // type.
    if (remote.readyState === remote.OPEN) remote.send(data, { binary })
    else queuedMessages.push([data, binary])
  })
  client.once("close", () => remote.close())
  // A remote close with 1006, which means that no close frame came, reaches the client as 1000,
  // while 4001 passes unchanged.
  remote
    .once("open", () => {
      for (const [data, binary] of queuedMessages.splice(0)) remote.send(data, { binary })
      // The client may have started to close while the remote was connecting. `CLOSING` and
      // `CLOSED` are 2 and 3, above `OPEN` at 1. Queued messages are sent before this closes the
      // remote.
      if (client.readyState > client.OPEN) remote.close()
    })
    .on("message", (data: Buffer, binary) => client.send(data, { binary }))
    .once("close", (code, reason) => client.close(isSendable(code) ? code : 1000, reason))
    .once("error", () => client.close(1011, "proxy error"))
}

/** Other codes are reserved, and must not be sent. */
const isSendable = (code: number) => code === 1000 || (code >= 3000 && code < 5000) || [1001, 1008, 1011].includes(code)
