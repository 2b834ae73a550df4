/*
 * Checks how the HTTP and WebSocket transports finish, fail, wait and clean up, using servers on
 * the local machine or a fake fetch. `listening` ties a server's life to the test's scope, and
 * `open` sends a request and hands back the means to read the answer. `exchange` does both in a
 * scope of its own, so the connection is given up as soon as the reading ends, fails or is
 * interrupted. `run` supplies the real executors, and the tests use the real clock.
 */
import { once } from "node:events"
import { createServer, type Server } from "node:http"
import type { AddressInfo } from "node:net"
import type { Duplex } from "node:stream"
import { assert, it } from "@effect/vitest"
import { Effect, Fiber, type Scope } from "effect"
import { type WebSocket, WebSocketServer } from "ws"
import type { LLMError } from "#server/llm/error.ts"
import { Fetch } from "#server/llm/transport/call.ts"
import { httpJson } from "#server/llm/transport/http.ts"
import { RequestExecutor } from "#server/llm/transport/request-executor.ts"
import { serverSentEvents } from "#server/llm/transport/server-sent-events.ts"
import type { Transport } from "#server/llm/transport/transport.ts"
import { SocketTimeoutMs, WebSocketExecutor } from "#server/llm/transport/web-socket-executor.ts"
import { webSocketJson as webSocket } from "#server/llm/transport/web-socket.ts"

const key = "sk-4711-geheim"

const listening = (server: Server) =>
  Effect.acquireRelease(
    Effect.promise(async () => {
      // Port 0 lets the system pick a free port, which is known only once the server is listening.
      await once(server.listen(0, "127.0.0.1"), "listening")
      return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
    }),
    () => Effect.sync(() => server.close().closeAllConnections())
  )

const open = (transport: Transport, url: string, { body = "{}", authorization = `Bearer ${key}` } = {}) =>
  Effect.gen(function* () {
    const events: unknown[] = []
    const runtime = { http: yield* RequestExecutor, webSocket: yield* WebSocketExecutor }
    const call = { url, headers: { authorization }, body }
    const { read, release } = yield* transport.frames(call, runtime, (frame) => events.push(JSON.parse(`${frame}`)))
    // Nothing is read until this effect runs, so a test can look at the connection before that.
    // `release` is called only after `read` has returned false; if `read` rejects, closing the
    // scope has to clean up.
    const hear = Effect.tryPromise({
      try: async () => {
        while (await read());
        release?.()
        return events
      },
      catch: (error) => error as LLMError
    })
    return { read, hear }
  })

/** Reads an answer to its end. */
const exchange = (...call: Parameters<typeof open>) => Effect.scoped(Effect.flatMap(open(...call), ({ hear }) => hear))

const run = <A, E>(test: Effect.Effect<A, E, Fetch | Scope.Scope | RequestExecutor | WebSocketExecutor>) =>
  test.pipe(
    Effect.scoped,
    Effect.provide([RequestExecutor.layer, WebSocketExecutor.layer]),
    Effect.provideService(Fetch, fetch)
  )

it.live("returns at [DONE] without waiting for the server to close, and aborts only a response that stays open", () =>
  Effect.gen(function* () {
    const signals: AbortSignal[] = []
    const bodies: ReadableStreamDefaultController[] = []
    const answer: typeof fetch = async (_, init) => {
      signals.push(init!.signal!)
      const body = new ReadableStream({ start: (body) => void bodies.push(body) })
      bodies.at(-1)!.enqueue(Buffer.from('data: {"a":1}\n\ndata: [DONE]\n\n'))
      return new Response(body)
    }
    // Each run of this effect calls `answer` again, so index 0 belongs to the first exchange and
    // index 1 to the second. This inner `Fetch` takes precedence over the one from `run`.
    const hear = Effect.provideService(exchange(httpJson(serverSentEvents), "http://model.test"), Fetch, answer)
    assert.deepStrictEqual(yield* hear, [{ a: 1 }, "[DONE]"])
    // Ends the first response after its answer was read. The second one is never closed, so its
    // signal has to fire.
    bodies[0]!.close()
    assert.deepStrictEqual(yield* hear, [{ a: 1 }, "[DONE]"])
    yield* Effect.promise(() => once(signals[1]!, "abort"))
    // Checked after the second abort, so the first response has had even more time to be aborted
    // by mistake.
    assert.isFalse(signals[0]!.aborted)
  }).pipe(run)
)

/**
 * Starts a WebSocket server. `answer` gets each request. If the URL's path is a number, the server refuses with that
 * status.
 */
function serve(answer: (socket: WebSocket, request: string) => unknown) {
  const server = createServer()
  const sockets = new WebSocketServer({
    server,
    maxPayload: 1000,
    // Path "/" gives Number("") = 0 and is accepted, while "/401" is refused with 401. The refusal
    // repeats the authorization header, so the key comes back in the error body and has to be
    // masked.
    verifyClient({ req: { url = "", headers } }, accept) {
      const status = Number(url.slice(1))
      accept(status === 0, status, JSON.stringify({ error: { message: `Who is ${headers.authorization}?` } }))
    }
  })
  // A message above `maxPayload` raises an error on the server's socket, which would end the
  // process if nothing listened for it.
  sockets.on("connection", (socket) =>
    socket.on("message", (message) => answer(socket, String(message))).on("error", () => {})
  )
  return listening(server)
}

it.live("applies backpressure while nobody reads, and loses no message", () =>
  run(
    Effect.gen(function* () {
      const numbers = Array.from({ length: 3000 }, (_, number) => number)
      const connected = Promise.withResolvers<WebSocket>()
      const url = yield* serve((socket) => {
        // Each message has over 12,000 bytes, so all 3000 make about 36 MB, more than the
        // connection's own buffers are expected to take. The close frame queues behind them, so
        // the reader must get every number before the answer ends.
        for (const number of numbers) socket.send(Buffer.from(JSON.stringify([number, "白鹭".repeat(2000)])))
        socket.close()
        connected.resolve(socket)
      })
      const { hear } = yield* open(webSocket, url)
      const socket = yield* Effect.promise(() => connected.promise)
      yield* Effect.sleep(300)
      // Bytes are still waiting on the server because the client pauses its socket at 128 unread
      // messages.
      assert.isAbove(socket.bufferedAmount, 0)
      assert.deepStrictEqual(
        (yield* hear).map((event) => (event as readonly unknown[])[0]),
        numbers
      )
    })
  )
)

it.live.each<[what: string, path: string, body: string, message: string, reason: object]>([
  ["a refused key", "401", "", "Who is ***?", { kind: "invalid" }],
  ["a busy server", "503", "", "Who is ***?", { _tag: "ProviderInternalReason" }],
  ["a server of web pages", "200", "", "takes no WebSocket", { _tag: "InvalidRequestReason" }],
  ["a server that closes early", "", "1011", "closed with code 1011: Sorry, ***", { _tag: "TransportReason" }],
  ["a request that is too large", "", "_".repeat(2000), "Payload Too Large", { classification: "context-overflow" }]
])("reports what went wrong, with secrets masked: %s", ([, path, body, message, reason]) =>
  run(
    Effect.gen(function* () {
      // The request's text serves as the close code, so the body "1011" closes with 1011. The body
      // of 2000 characters never gets here: it exceeds `maxPayload`, the server closes with 1009,
      // and the client reports that like HTTP status 413.
      const url = yield* serve((socket, code) => socket.close(Number(code), `Sorry, ${key}`))
      const error = yield* Effect.flip(exchange(webSocket, url + path, { body }))
      assert.include(error.message, message)
      assert.deepInclude(error.reason, reason)
      // Looks at the whole serialized error, since the key could also leak through a field other
      // than the message.
      assert.notInclude(JSON.stringify(error), key)
    })
  )
)

it.live("resets the timeout at each ping, and accepts a key with a trailing newline", () =>
  run(
    Effect.gen(function* () {
      const url = yield* serve((socket) => {
        const pings = setInterval(() => socket.ping(), 10)
        socket.once("close", () => clearInterval(pings))
      })
      const { read } = yield* open(webSocket, url, { authorization: `Bearer ${key}\n` })
      // The server sends no message, so only a ping can end this wait before the timeout of
      // 300,000 ms. `messages` then returns an empty list, which still counts as an answer that
      // goes on.
      assert.isTrue(yield* Effect.promise(read))
    })
  )
)

it.live("closes the connection even if the server doesn't answer the close frame", () =>
  run(
    Effect.gen(function* () {
      const connected = Promise.withResolvers<WebSocket>()
      const url = yield* serve((socket) => {
        // Makes the server ignore the client's close frame.
        socket.close = () => {}
        connected.resolve(socket)
      })
      const reading = yield* Effect.forkChild(exchange(webSocket, url))
      const socket = yield* Effect.promise(() => connected.promise)
      // Listens before the interruption, or the event could be missed.
      const closed = once(socket, "close")
      yield* Fiber.interrupt(reading)
      // 1000 is the code in the client's close frame, so the frame arrived before the connection
      // was cut. Without it, the code would be 1006.
      assert.strictEqual((yield* Effect.promise(() => closed))[0], 1000)
    })
  )
)

it.live("gives up on a server that doesn't answer, and can be interrupted while it waits", () =>
  run(
    Effect.gen(function* () {
      // A listener that does nothing takes over the socket and leaves the handshake unanswered.
      const silent = createServer().on("upgrade", () => {})
      const opened = Effect.scoped(open(webSocket, yield* listening(silent)))
      // Only this run has the short timeout. The later run of `opened` keeps the default, so it is
      // still waiting when it is interrupted.
      const error = yield* Effect.flip(Effect.provideService(opened, SocketTimeoutMs, 50))
      assert.include(error.message, "said nothing for 50 ms")

      const called = Promise.withResolvers<Duplex>()
      silent.once("upgrade", (_, line) => called.resolve(line))
      const opening = yield* Effect.forkChild(opened)
      const line = yield* Effect.promise(() => called.promise)
      // "end" comes only if the data is consumed, hence `resume`. A reset connection gives "error"
      // instead, and counts as closed too.
      const closed = new Promise((end) => line.once("end", end).once("error", end).resume())
      yield* Fiber.interrupt(opening)
      yield* Effect.promise(() => closed)
    })
  )
)

it.live("connects through the proxy of HTTPS_PROXY", () =>
  run(
    Effect.gen(function* () {
      const connectedTo = Promise.withResolvers<string | undefined>()
      const proxy = createServer().on("connect", ({ url }, socket) => {
        connectedTo.resolve(url)
        // The refusal ends the attempt at the proxy, so the provider's host is never contacted and
        // the exchange has to fail.
        socket.end("HTTP/1.1 403 Forbidden\r\n\r\n")
      })
      const url = yield* listening(proxy)
      // The variable must be set before the exchange, because the agent gets the environment while
      // connecting. It is removed afterwards so that it can't affect other tests.
      yield* Effect.acquireRelease(
        Effect.sync(() => void (process.env["HTTPS_PROXY"] = url)),
        () => Effect.sync(() => delete process.env["HTTPS_PROXY"])
      )
      // An https address becomes wss, and only such a connection gets the agent that knows the
      // proxy.
      yield* Effect.flip(exchange(webSocket, "https://provider.test/"))
      assert.strictEqual(yield* Effect.promise(() => connectedTo.promise), "provider.test:443")
    })
  )
)
