// The listener: the server's only door, from the moment it opens until the last connection is closed.

import { createServer, type Server as HttpServer } from "node:http"
import { type AddressInfo } from "node:net"
import { NodeHttpServer } from "@effect/platform-node"
import { ByteSize, Effect, Exit, Latch, Schema, Scope } from "effect"
import { HttpIncomingMessage, HttpMiddleware } from "effect/http"
import { createRoutes } from "#server/http/api.ts"
import { ServerStopping } from "#server/http/route.ts"
import { Flag } from "#server/runtime/flag.ts"

export interface ListenOptions {
  /** 0 picks a free one. */
  readonly port: number
  readonly hostname: string
  readonly username?: string
  readonly password?: string
  /** Further origins whose pages may call the server. */
  readonly cors?: ReadonlyArray<string>
}

export interface Listener {
  readonly hostname: string
  readonly port: number
  readonly url: string
  /** Lets what runs finish for a second, or cuts it at once; returns when everything is closed. */
  readonly stop: (close?: boolean) => Effect.Effect<void>
}

export class ListenError extends Schema.TaggedError<ListenError>()("ListenError", {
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

/** A prompt may carry whole papers. */
const maxBodySize = ByteSize.mebibytes(100)
const graceMs = 1000

/** Opens the HTTP API over the services of the context. The caller's credentials go before those of the environment. */
const listen = Effect.fn("Server.listen")(function* (options: ListenOptions) {
  const { hostname } = options
  const scope = yield* Scope.make()
  const stopping = Latch.makeUnsafe()

  return yield* Effect.gen(function* () {
    const routes = yield* createRoutes({
      ...options,
      username: options.username ?? Flag.KESTRUNE_SERVER_USERNAME ?? "kestrune",
      password: options.password ?? Flag.KESTRUNE_SERVER_PASSWORD
    })
    const server = createServer(yield* NodeHttpServer.makeHandler(routes, { scope }))
    const port = yield* bind(server, options)
    const url = `http://${hostname.includes(":") ? `[${hostname}]` : hostname}:${port}`
    return { hostname, port, url, stop: yield* makeStop(server, stopping, scope) } satisfies Listener
  }).pipe(
    Effect.provideService(ServerStopping, stopping),
    Effect.provideService(HttpIncomingMessage.MaxBodySize, maxBodySize),
    // A trace would hold the addresses of requests, and those may hold credentials.
    Effect.provideService(HttpMiddleware.TracerDisabledWhen, () => true),
    Scope.provide(scope),
    Effect.onError(() => Scope.close(scope, Exit.void))
  )
})

export const Server = { listen }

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

/** Closes once, however often it is called; a forced stop also cuts short a gentle one that has begun. */
const makeStop = Effect.fnUntraced(function* (server: HttpServer, stopping: Latch.Latch, scope: Scope.Closeable) {
  const shutDown = yield* Effect.cached(Effect.andThen(closeServer(server, stopping), Scope.close(scope, Exit.void)))
  return (close = false) =>
    Effect.suspend(() => {
      if (close) server.closeAllConnections()
      return shutDown
    })
})

/** Waits for the requests that are being answered, but not for long. */
const closeServer = (server: HttpServer, stopping: Latch.Latch) =>
  Effect.callback<void>((resume) => {
    // Clients keep a connection for their next request.
    const idle = setInterval(() => server.closeIdleConnections(), 20)
    const grace = setTimeout(() => server.closeAllConnections(), graceMs)
    stopping.openUnsafe()
    server.close(() => {
      clearInterval(idle)
      clearTimeout(grace)
      resume(Effect.void)
    })
  })
