// The HTTP listener, from the moment it opens until the last connection is closed.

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
import { KEEP_ALIVE_BUFFER_MS } from "#common/keep-alive.ts"
import { MAX_REQUEST_MIB } from "#common/limits.ts"
import { createRoutes } from "#server/http/api.ts"
import { Access, makeAccess } from "#server/http/front/access.ts"
import { withFront, withoutFront } from "#server/http/front/front.ts"
import { makeUiRoute } from "#server/http/front/pages.ts"
import { PtyTickets } from "#server/http/front/ticket.ts"
import { type MdnsOptions, setupMdns } from "#server/http/mdns.ts"
import { ServerStopping } from "#server/http/route.ts"
import { makeWebSocketTracker, wantsWebSocket, WebSockets, type WebSocketTracker } from "#server/http/socket/tracker.ts"
import { makeFence } from "#server/http/workspace/state-header.ts"
import { Flag } from "#server/runtime/flag.ts"
import { OwnServer } from "#server/runtime/own-server.ts"

// The model toolkit would print its warnings into the output of whoever has started the server.
Object.assign(globalThis, { AI_SDK_LOG_WARNINGS: false })

export interface ListenOptions extends MdnsOptions {
  /** 0 picks a free one. */
  readonly port: number
  readonly hostname: string
  readonly username?: string
  readonly password?: string
  /** Further origins whose pages may call the server. */
  readonly cors?: readonly string[]
  /** A folder of built pages, in place of those that a release carries. */
  readonly pages?: string
}

export interface Listener {
  readonly hostname: string
  readonly port: number
  readonly url: string
  /** Lets what runs finish for a second, or cuts it at once; returns when everything is closed. */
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

/** Opens the HTTP API over the services of the context. The caller's credentials go before those of the environment. */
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
    const fence = yield* makeFence
    const handle = yield* NodeHttpServer.makeHandler(withFront(fence(router), access, uiRoute), { scope })
    const server = createServer(
      { shouldUpgradeCallback: wantsWebSocket, keepAliveTimeoutBuffer: KEEP_ALIVE_BUFFER_MS },
      handle
    )
    server.on("upgrade", sockets.onUpgrade(handle))

    const fetch = yield* inProcess(withoutFront(router))
    const port = yield* bind(server, options)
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
    // A trace would hold the addresses of requests, and those may hold credentials.
    Effect.provideService(HttpMiddleware.TracerDisabledWhen, () => true),
    Scope.provide(scope),
    Effect.onError(() => Scope.close(scope, Exit.void))
  )
})

export const Server = { listen }

/** The routes as a `fetch` that needs no socket. */
const inProcess = <R>(app: Effect.Effect<HttpServerResponse.HttpServerResponse, never, R>) =>
  Effect.map(Effect.context<Exclude<R, HttpServerRequest.HttpServerRequest | Scope.Scope>>(), (context) => {
    const answer = HttpEffect.toWebHandlerWith<never, R, never>(context)(app)
    return async (request: Request) => {
      request.signal.throwIfAborted()
      const response = await answer(request)
      request.signal.throwIfAborted()
      return response
    }
  })

const bind = Effect.fnUntraced(function* (server: HttpServer, { hostname, port }: ListenOptions) {
  yield* Effect.callback<void, ListenError>((resume) => {
    server.once("error", (cause) => resume(Effect.fail(new ListenError({ hostname, port, cause }))))
    server.listen(port, hostname, () => resume(Effect.void))
  })
  // Such as a connection that finds no file descriptor left.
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

/** Closes once, however often it is called; a forced stop also cuts short a gentle one that has begun. */
const makeStop = Effect.fnUntraced(function* (state: ListenerState, unpublish: Effect.Effect<void>) {
  const shutDown = yield* Effect.all([closeServer(state), unpublish], { concurrency: "unbounded" }).pipe(
    Effect.andThen(Effect.ignoreCause(Scope.close(state.scope, Exit.void), { log: "Warn" })),
    Effect.cached
  )
  return (close = false) =>
    Effect.suspend(() => {
      state.sockets.close()
      if (close) closeAll(state)
      return shutDown
    })
})

/** Waits for the requests that are being answered, but not for long. */
const closeServer = (state: ListenerState) =>
  Effect.callback<void>((resume) => {
    const { server, stopping } = state
    // Clients keep a connection for their next request.
    const idle = setInterval(() => server.closeIdleConnections(), 20)
    const grace = setTimeout(closeAll, graceMs, state)
    stopping.openUnsafe()
    server.close(() => {
      clearInterval(idle)
      clearTimeout(grace)
      resume(Effect.void)
    })
  })

function closeAll({ server, sockets }: ListenerState) {
  server.closeAllConnections()
  sockets.cut()
}
