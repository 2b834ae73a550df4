// The request is one message, and each event of the answer is one.

import { type IncomingMessage } from "node:http"
import { Agent } from "node:https"
import { text } from "node:stream/consumers"
import { Context, Effect } from "effect"
import { type WebSocket } from "ws"
import { invalidRequest, type LLMError, transportError } from "#server/llm/error.ts"
import { refusalError } from "#server/llm/http-failure.ts"
import { maskSecrets } from "#server/llm/secret-text.ts"
import { refused } from "#server/llm/transport/http.ts"
import { type HttpCall, type Transport } from "#server/llm/transport/transport.ts"
import { errorMessage } from "#server/runtime/error-text.ts"

/** How long a server may say nothing, in milliseconds: as long as over HTTP, where `Fetch` keeps the limits. */
export const SocketPatience = Context.Reference<number>("@kestrune/LLM/SocketPatience", {
  defaultValue: () => 300_000
})

/** So many unread messages hold the server back. */
const maxWaiting = 128
/** What a server may take to say goodbye. Until then it goes on answering, and counting. */
const closingMs = 250

export const webSocket: Transport = Effect.fnUntraced(function* (call, onEvent) {
  const patienceMs = yield* SocketPatience
  const silence = () => transportError(`The provider said nothing for ${patienceMs} ms`)
  const socket = yield* Effect.acquireRelease(connect(call), (socket) => Effect.sync(() => socket.close(1000)))

  const waiting: Array<string> = []
  let isClosed = false
  let failure: LLMError | undefined
  let news = Promise.withResolvers<void>()
  socket.on("message", (message) => {
    waiting.push(String(message))
    if (waiting.length >= maxWaiting) socket.pause()
    news.resolve()
  })
  // A model that thinks for long has nothing else to say.
  socket.on("ping", () => news.resolve())
  socket.on("error", ({ message }) => {
    failure ??= transportError(`WebSocket error: ${message}`)
  })
  socket.on("close", (code, reason) => {
    isClosed = true
    failure ??= closeFailure(call, code, String(reason))
    news.resolve()
  })

  yield* opened(socket, call).pipe(Effect.timeoutOrElse({ duration: patienceMs, orElse: () => Effect.fail(silence()) }))
  socket.send(call.body)

  const read = async () => {
    const late = setTimeout(() => news.reject(silence()), patienceMs)
    await news.promise.finally(() => clearTimeout(late))
    const messages = waiting.splice(0)
    if (!isClosed) {
      news = Promise.withResolvers()
      socket.resume()
    }
    for (const message of messages) onEvent(JSON.parse(message))
    if (isClosed && failure !== undefined) throw failure
    return !isClosed
  }
  return { read }
})

const connect = Effect.fnUntraced(function* ({ url, headers }: HttpCall) {
  const { WebSocket } = yield* Effect.promise(() => import("ws"))
  return yield* Effect.try({
    try: () => {
      const { protocol } = new URL(url)
      if (!/^https?:$/.test(protocol)) throw new Error(`Unsupported WebSocket URL protocol ${protocol}`)
      const options = {
        // Without the line end that a copied key often has, as over HTTP.
        headers: Object.fromEntries(new Headers(headers)),
        closeTimeout: closingMs,
        // It costs more than it saves on messages of a few words.
        perMessageDeflate: false,
        ...(protocol === "https:" && { agent: new Agent({ proxyEnv: process.env }) })
      }
      // An error that nobody listens to would end the whole process.
      return new WebSocket(url.replace(/^http/, "ws"), options).on("error", () => {})
    },
    catch: (error) => invalidRequest(errorMessage(error))
  })
})

const opened = (socket: WebSocket, call: HttpCall) =>
  Effect.callback<void, LLMError>((resume) => {
    socket.once("open", () => resume(Effect.void))
    socket.once("error", (cause) =>
      resume(Effect.fail(transportError(`Failed to open WebSocket: ${errorMessage(cause)}`, cause)))
    )
    socket.once("unexpected-response", (_, response: IncomingMessage) => {
      const { statusCode: status = 0, headers } = response
      const head = { status, headers: headers as Record<string, string> }
      resume(status < 400 ? Effect.fail(invalidRequest(notSpoken)) : refused(call, head, () => text(response)))
    })
  })

const notSpoken = "The provider's address takes no WebSocket. Check its baseURL."

/** Nothing after a normal end. */
const closeFailure = (call: HttpCall, code: number, reason: string) => {
  if (code === 1000 || code === 1005) return undefined
  // What status 413 is over HTTP: the request was too large.
  if (code === 1009) return refusalError(call, { status: 413, headers: {}, body: reason })
  return transportError(maskSecrets(`WebSocket closed with code ${code}${reason && `: ${reason}`}`, call))
}
