// Starts and stops the HTTP server.

import { createServer, type Server as HttpServer } from "node:http"
import type { AddressInfo } from "node:net"
import { NodeHttpServer } from "@effect/platform-node"
import { ByteSize, Effect, Exit, Latch, Schema, Scope } from "effect"
import {
  HttpEffect,
  HttpIncomingMessage,
  HttpMiddleware,
  type HttpServerRequest,
  type HttpServerResponse
} from "effect/http"
import { MAX_REQUEST_MIB } from "#common/limits.ts"
import { KEEP_ALIVE_BUFFER_MS } from "#common/network/keep-alive.ts"
import { createRoutes } from "#server/http/api.ts"
import { Access, makeAccess } from "#server/http/front/access.ts"
import { handleInternalRequest, handleNetworkRequest } from "#server/http/front/front.ts"
import { makeUiRoute } from "#server/http/front/pages.ts"
import { PtyTickets } from "#server/http/front/ticket.ts"
import { type MdnsOptions, setupMdns } from "#server/http/mdns.ts"
import { ServerStopping } from "#server/http/route.ts"
import { makeWebSocketTracker, wantsWebSocket, WebSockets, type WebSocketTracker } from "#server/http/web-sockets.ts"
import { makeStateHeader } from "#server/http/workspace/state-header.ts"
import { Flag } from "#server/runtime/flag.ts"
import { OwnServer } from "#server/runtime/own-server.ts"

// The AI SDK would otherwise print warnings to the output of the process.
Object.assign(globalThis, { AI_SDK_LOG_WARNINGS: false })

export interface ListenOptions extends MdnsOptions {
  /** 0 picks a free port. */
  readonly port: number
  readonly hostname: string
  readonly username?: string
  readonly password?: string
  /** Additional allowed origins. */
  readonly cors?: readonly string[]
  /** A folder with built pages, in place of those beside the server. */
  readonly pages?: string
}

export interface Listener {
  readonly hostname: string
  readonly port: number
  readonly url: string
  /**
   * Stops the server after a grace period of one second, or at once if `close` is true. Returns when everything is
   * closed.
   */
  readonly stop: (close?: boolean) => Effect.Effect<void>
}

class ListenError extends Schema.TaggedError<ListenError>()("ListenError", {
  hostname: Schema.String,
  port: Schema.Finite,
  cause: Schema.Defect()
}) {
  override get message() {
    const { code, message } = this.cause as NodeJS.ErrnoException
    const reason = code === "EADDRINUSE" ? "another program uses that port" : message
    return `Cannot listen on ${this.hostname}:${this.port}: ${reason}.`
  }
}

const maxBodySize = ByteSize.mebibytes(MAX_REQUEST_MIB)
const graceMs = 1000

/** Starts the HTTP API. Credentials in the options override those of the environment. */
const listen = Effect.fn("Server.listen")(function* (options: ListenOptions) {
  const { hostname } = options
  const scope = yield* Scope.make()
  const stopping = Latch.makeUnsafe()
  const sockets = makeWebSocketTracker()
  const access = makeAccess({
    ...options,
    username: options.username ?? Flag.KESTRUNE_SERVER_USERNAME ?? "kestrune",
    password: options.password ?? Flag.KESTRUNE_SERVER_PASSWORD
  })

  return yield* Effect.gen(function* () {
    const router = yield* createRoutes()
    const uiRoute = yield* makeUiRoute(options.pages)
    const withStateHeader = yield* makeStateHeader
    const handle = yield* NodeHttpServer.makeHandler(handleNetworkRequest(withStateHeader(router), access, uiRoute), {
      scope
    })
    const server = createServer(
      { shouldUpgradeCallback: wantsWebSocket, keepAliveTimeoutBuffer: KEEP_ALIVE_BUFFER_MS },
      handle
    )
    server.on("upgrade", sockets.onUpgrade(handle))

    const fetch = yield* makeInProcessFetch(handleInternalRequest(router))
    const port = yield* startListening(server, options)
    const url = `http://${hostname.includes(":") ? `[${hostname}]` : hostname}:${port}`
    const unpublish = yield* setupMdns(options, port)
    yield* Scope.addFinalizer(scope, Effect.sync(OwnServer.announce({ url, fetch })))
    const stop = yield* makeStop({ server, sockets, stopping, scope }, unpublish)
    return { hostname, port, url, stop } satisfies Listener
  }).pipe(
    Effect.provide(PtyTickets.layer),
    Effect.provideService(Access, access),
    Effect.provideService(WebSockets, sockets),
    Effect.provideService(ServerStopping, stopping),
    Effect.provideService(HttpIncomingMessage.MaxBodySize, maxBodySize),
    // Traces would contain the addresses of requests, which may include credentials.
    Effect.provideService(HttpMiddleware.TracerDisabledWhen, () => true),
    Scope.provide(scope),
    Effect.onError(() => Scope.close(scope, Exit.void))
  )
})

export const Server = { listen }

/** Returns a `fetch` that calls the routes without a socket. */
const makeInProcessFetch = <R>(app: Effect.Effect<HttpServerResponse.HttpServerResponse, never, R>) =>
  Effect.map(Effect.context<Exclude<R, HttpServerRequest.HttpServerRequest | Scope.Scope>>(), (context) => {
    const answer = HttpEffect.toWebHandlerWith<never, R, never>(context)(app)
    return async (request: Request) => {
      request.signal.throwIfAborted()
      const response = await answer(request)
      request.signal.throwIfAborted()
      return response
    }
  })

const startListening = Effect.fnUntraced(function* (server: HttpServer, { hostname, port }: ListenOptions) {
  yield* Effect.callback<void, ListenError>((resume) => {
    server.once("error", (cause) => resume(Effect.fail(new ListenError({ hostname, port, cause }))))
    server.listen(port, hostname, () => resume(Effect.void))
  })
  // Later errors, such as a lack of file descriptors, are only logged.
  const run = Effect.runForkWith(yield* Effect.context())
  server.removeAllListeners("error").on("error", (cause) => run(Effect.logError("the listener has failed", cause)))
  return (server.address() as AddressInfo).port
})

interface ListenerState {
  readonly server: HttpServer
  readonly sockets: WebSocketTracker
  readonly stopping: Latch.Latch
  readonly scope: Scope.Closeable
}

/**
 * Returns a function that stops the server. Repeated calls share one shutdown, and a forced call cuts a graceful one
 * short.
 */
const makeStop = Effect.fnUntraced(function* (state: ListenerState, unpublish: Effect.Effect<void>) {
  const shutDown = yield* Effect.all([closeServer(state), unpublish], { concurrency: "unbounded" }).pipe(
    Effect.andThen(Effect.ignoreCause(Scope.close(state.scope, Exit.void), { log: "Warn" })),
    Effect.cached
  )
  return (close = false) =>
    Effect.suspend(() => {
      state.sockets.close()
      if (close) closeAllConnections(state)
      return shutDown
    })
})

/** Waits for running requests until the grace period ends. */
const closeServer = (state: ListenerState) =>
  Effect.callback<void>((resume) => {
    const { server, stopping } = state
    // Clients keep idle connections open for their next request.
    const idleTimer = setInterval(() => server.closeIdleConnections(), 20)
    const graceTimer = setTimeout(closeAllConnections, graceMs, state)
    stopping.openUnsafe()
    server.close(() => {
      clearInterval(idleTimer)
      clearTimeout(graceTimer)
      resume(Effect.void)
    })
  })

function closeAllConnections({ server, sockets }: ListenerState) {
  server.closeAllConnections()
  sockets.destroyAll()
}
