// Opens WebSockets to providers, and buffers messages until they are read.

import type { IncomingMessage } from "node:http"
import { Context, Effect, Layer, type Scope } from "effect"
import type { WebSocket } from "ws"
import { errorText, invalidRequest, LLMError } from "#server/llm/error.ts"
import { failWithErrorResponse, refusalError } from "#server/llm/http-failure.ts"
import { maskSecrets } from "#server/llm/secrets.ts"
import type { HttpCall } from "#server/llm/transport/call.ts"

type Address = Pick<HttpCall, "url" | "headers">

interface Connection {
  readonly sendText: (text: string) => Effect.Effect<void, LLMError>
  /**
   * Waits for a message or ping, and returns the messages since the last call. Returns undefined after a normal close.
   */
  readonly messages: () => Promise<readonly string[] | undefined>
  readonly close: () => void
}

export class WebSocketExecutor extends Context.Service<
  WebSocketExecutor,
  {
    /** Closes the socket when the scope closes. */
    readonly open: (address: Address) => Effect.Effect<Connection, LLMError, Scope.Scope>
  }
>()("@kestrune/LLM/WebSocketExecutor") {
  static readonly layer = Layer.sync(WebSocketExecutor, () => WebSocketExecutor.of({ open }))
}

/** Timeout in milliseconds for a silent server, as long as for HTTP requests. */
export const SocketTimeoutMs = Context.Reference<number>("@kestrune/LLM/SocketTimeoutMs", {
  defaultValue: () => 300_000
})

function webSocketUrl(address: string) {
  const { protocol, href } = new URL(address)
  if (!/^https?:$/.test(protocol)) throw new Error(`Unsupported WebSocket URL protocol ${protocol}`)
  return href.replace(/^http/, "ws")
}

/** The operation that the error names for each kind of failure. */
const methods = { open: "open", message: "message", close: "message", write: "sendText", websocket: "json" }
type Kind = keyof typeof methods

export function socketError(address: Address, kind: Kind, text: string, cause?: unknown) {
  const message = maskSecrets(text, address)
  const url = maskSecrets(address.url, address)
  const reason = { _tag: "TransportReason" as const, message, kind, url }
  return new LLMError({ module: "WebSocketExecutor", method: methods[kind], reason, cause })
}

/** Pauses the socket at this number of unread messages. */
const maxUnreadMessages = 128
/** How long to wait for the server's close frame. Until it closes, the provider goes on generating and charging. */
const closeTimeoutMs = 25

const open = Effect.fnUntraced(function* (address: Address) {
  const timeoutMs = yield* SocketTimeoutMs
  const timeoutError = (kind: Kind) => socketError(address, kind, `The provider said nothing for ${timeoutMs} ms`)
  const withTimeout = (kind: Kind) =>
    Effect.timeoutOrElse({ duration: timeoutMs, orElse: () => Effect.fail(timeoutError(kind)) })
  const close = (socket: WebSocket) => socket.removeAllListeners("message").close(1000)
  const socket = yield* Effect.acquireRelease(connect(address), (socket) => Effect.sync(() => close(socket)))

  const unreadMessages: string[] = []
  let isClosed = false
  let failure: LLMError | undefined
  let wake: (() => void) | undefined
  socket.on("message", (message) => {
    unreadMessages.push(String(message))
    if (unreadMessages.length >= maxUnreadMessages) socket.pause()
    wake?.()
  })
  // A model that reasons for a long time sends only pings.
  socket.on("ping", () => wake?.())
  socket.on("error", ({ message }) => {
    failure ??= socketError(address, "message", `WebSocket error: ${message}`)
  })
  socket.on("close", (code, reason) => {
    isClosed = true
    failure ??= closeFailure(address, code, String(reason))
    wake?.()
  })

  yield* waitForOpen(socket, address).pipe(withTimeout("open"))

  const sendText = (text: string) =>
    Effect.callback<void, LLMError>((resume) =>
      socket.send(text, (error) => {
        // If the server has closed the socket meanwhile, the reader gets the reason.
        if (!error || socket.readyState !== socket.OPEN) return resume(Effect.void)
        resume(Effect.fail(socketError(address, "write", error.message || "Failed to send WebSocket message")))
      })
    ).pipe(withTimeout("write"))

  const messages = async () => {
    if (unreadMessages.length === 0 && !isClosed) {
      const nextMessage = Promise.withResolvers<void>()
      const timer = setTimeout(() => nextMessage.reject(timeoutError("message")), timeoutMs)
      wake = nextMessage.resolve
      await nextMessage.promise.finally(() => clearTimeout(timer))
    }
    if (unreadMessages.length > 0 || !isClosed) {
      socket.resume()
      return unreadMessages.splice(0)
    }
    if (failure !== undefined) throw failure
    return undefined
  }
  return { sendText, messages, close: () => close(socket) }
})

const connect = Effect.fnUntraced(function* (address: Address) {
  const [{ WebSocket }, { Agent }] = yield* Effect.promise(() => Promise.all([import("ws"), import("node:https")]))
  return yield* Effect.try({
    try: () => {
      const url = webSocketUrl(address.url)
      const options = {
        // `Headers` trims the newline that a copied key often ends with, as it does for HTTP.
        headers: Object.fromEntries(new Headers(address.headers)),
        closeTimeout: closeTimeoutMs,
        // Compression costs more than it saves on short messages.
        perMessageDeflate: false,
        ...(url.startsWith("wss:") && { agent: new Agent({ proxyEnv: process.env }) })
      }
      // Without any error listener, an error would end the whole process.
      return new WebSocket(url, options).on("error", () => {})
    },
    catch: (error) => invalidRequest(maskSecrets(errorText(error), address))
  })
})

const waitForOpen = (socket: WebSocket, address: Address) =>
  Effect.callback<void, LLMError>((resume) => {
    const fail = (message: string, cause?: unknown) => resume(Effect.fail(socketError(address, "open", message, cause)))
    socket.once("open", () => resume(Effect.void))
    socket.once("error", (cause) => fail(`Failed to open WebSocket: ${cause.message}`, cause))
    socket.once("close", (code) => fail(`WebSocket closed before opening with code ${code}`))
    socket.once("unexpected-response", (_, response: IncomingMessage) => {
      const { statusCode: status = 0, headers } = response
      if (status < 400) return resume(Effect.fail(invalidRequest(noWebSocketMessage)))
      const responseHeaders = Object.fromEntries(Object.entries(headers).map(([name, value]) => [name, `${value}`]))
      resume(
        failWithErrorResponse(
          address,
          { status, headers: responseHeaders },
          async () => `${Buffer.concat(await response.toArray())}`
        )
      )
    })
  })

const noWebSocketMessage = "The provider's address takes no WebSocket. Check its baseURL."

/** Returns undefined after a normal close. */
function closeFailure(address: Address, code: number, reason: string) {
  if (code === 1000 || code === 1005) return undefined
  // 1009 (message too big) corresponds to HTTP status 413.
  if (code === 1009) return refusalError(address, { status: 413, headers: {}, body: reason })
  return socketError(address, "close", `WebSocket closed with code ${code}${reason && `: ${reason}`}`)
}
