// The local HTTP server to which the browser is redirected after a sign-in. All open folders share it.

import { once } from "node:events"
import { createServer, type RequestListener, type Server } from "node:http"
import { Context, Deferred, Effect, Layer, type Scope, Semaphore } from "effect"
import { isRecord } from "#common/json.ts"
import type { McpOAuthConfig } from "#common/records/config/server.ts"
import { McpError, tryMcpCall } from "#server/mcp/error.ts"
import { errorPage, successPage } from "#server/mcp/oauth/page.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export const CALLBACK_TIMEOUT_MS = 300_000

export class McpOAuthCallback extends Context.Service<
  McpOAuthCallback,
  {
    /**
     * Listens on the redirect URI until the scope closes. A listener for another URI is replaced, and its pending
     * sign-ins fail.
     */
    readonly ensureRunning: (redirectUri: string) => Effect.Effect<void, McpError, Scope.Scope>
    /** Registers the state at once, and returns an effect that waits for its code. */
    readonly waitForCallback: (
      state: string,
      name: string
    ) => Effect.Effect<Effect.Effect<string, McpError>, never, Scope.Scope>
    /** Fails the latest pending sign-in of the server. */
    readonly cancelPending: (name: string) => Effect.Effect<void>
  }
>()("@kestrune/McpOAuthCallback") {
  static readonly layer = Layer.sync(McpOAuthCallback, make)
  static readonly node = LayerNode.make({ service: McpOAuthCallback, layer: McpOAuthCallback.layer })
}

interface Wait {
  readonly name: string
  readonly code: Deferred.Deferred<string, McpError>
}

function make() {
  const waits = new Map<string, Wait>()
  const { withPermit: withListenerLock } = Semaphore.makeUnsafe(1)
  let listener: { readonly server: Server; readonly port: number; readonly path: string } | undefined
  let listenerUsers = 0

  const failSignIn = (state: string, message: string) => {
    const wait = waits.get(state)
    waits.delete(state)
    if (wait !== undefined) Deferred.doneUnsafe(wait.code, Effect.fail(new McpError({ message })))
  }

  const handle: RequestListener = (request, response) => {
    const url = URL.parse(request.url ?? "", `http://${OAUTH_CALLBACK_HOST}`)
    if (url === null || url.pathname !== listener?.path) return void response.writeHead(404).end("Not found")
    const state = url.searchParams.get("state") ?? ""
    const wait = waits.get(state)
    const { status, page, outcome } = readCallback(url.searchParams, wait !== undefined)
    if (wait !== undefined && outcome !== undefined) {
      waits.delete(state)
      // The response is sent first, because the listener may close as soon as the sign-in has ended.
      response.once("close", () => Deferred.doneUnsafe(wait.code, outcome))
    }
    response.writeHead(status, { "content-type": "text/html; charset=utf-8" }).end(page)
  }

  const stop = Effect.promise(async () => {
    const server = listener?.server
    listener = undefined
    for (const state of waits.keys()) failSignIn(state, "OAuth callback server stopped")
    if (server === undefined) return
    server.close().closeAllConnections()
    await once(server, "close")
  })

  const serve = Effect.fnUntraced(function* (redirectUri: string) {
    const { port, path } = parseRedirectUri(redirectUri)
    if (listener?.port === port && listener.path === path) return
    if (listener !== undefined) yield* stop
    const server = createServer(handle)
    yield* tryMcpCall(() => once(server.listen(port, OAUTH_CALLBACK_HOST), "listening")).pipe(
      Effect.map(() => (listener = { server, port, path })),
      // Another client may be listening on the port in order to pass the code to us.
      Effect.catchIf(
        ({ cause }) => isRecord(cause) && cause["code"] === "EADDRINUSE",
        () => Effect.logWarning("the OAuth callback port is in use by another program", { port })
      )
    )
  }, Effect.uninterruptible)

  const keepListening = Effect.acquireRelease(
    Effect.sync(() => listenerUsers++),
    () => withListenerLock(Effect.suspend(() => (--listenerUsers === 0 ? stop : Effect.void)))
  )

  return McpOAuthCallback.of({
    ensureRunning: (redirectUri) => Effect.andThen(keepListening, withListenerLock(serve(redirectUri))),
    waitForCallback: Effect.fnUntraced(function* (state, name) {
      const code = yield* Deferred.make<string, McpError>()
      yield* Effect.acquireRelease(
        Effect.sync(() => waits.set(state, { name, code })),
        () => Effect.sync(() => waits.delete(state))
      )
      return Effect.timeoutOrElse(Deferred.await(code), {
        duration: CALLBACK_TIMEOUT_MS,
        orElse: () => new McpError({ message: "OAuth callback timeout - authorization took too long" })
      })
    }),
    cancelPending: (name) =>
      Effect.sync(() => {
        const [state] = [...waits].findLast(([, wait]) => wait.name === name) ?? []
        if (state !== undefined) failSignIn(state, "Authorization cancelled")
      })
  })
}

/** Returns the response for the browser, and the result for the sign-in that waits for this state. */
function readCallback(
  query: URLSearchParams,
  isExpected: boolean
): { readonly status: number; readonly page: string; readonly outcome?: Effect.Effect<string, McpError> } {
  const refusal = (detail: string) => ({ status: 400, page: errorPage(detail) })
  if (!query.get("state")) return refusal("Missing required state parameter - potential CSRF attack")
  const error = query.get("error")
  if (error) {
    const message = query.get("error_description") || error
    return { status: 200, page: errorPage(message), outcome: Effect.fail(new McpError({ message })) }
  }
  const code = query.get("code")
  if (!code) return refusal("No authorization code provided")
  if (!isExpected) return refusal("Invalid or expired state parameter - potential CSRF attack")
  return { status: 200, page: successPage(), outcome: Effect.succeed(code) }
}

const OAUTH_CALLBACK_HOST = "127.0.0.1"
const OAUTH_CALLBACK_PORT = 19876
const OAUTH_CALLBACK_PATH = "/mcp/oauth/callback"

export const redirectUriOf = ({ redirectUri, callbackPort = OAUTH_CALLBACK_PORT }: McpOAuthConfig) =>
  redirectUri ?? `http://${OAUTH_CALLBACK_HOST}:${callbackPort}${OAUTH_CALLBACK_PATH}`

/** Returns the port and path that the callback server has to serve. */
function parseRedirectUri(redirectUri: string) {
  const url = URL.parse(redirectUri)
  if (url === null) return { port: OAUTH_CALLBACK_PORT, path: OAUTH_CALLBACK_PATH }
  return { port: Number(url.port) || (url.protocol === "https:" ? 443 : 80), path: url.pathname || OAUTH_CALLBACK_PATH }
}
