// The websockets of one listener. Their requests pass the same front and routes as all others.

import { type IncomingMessage, type RequestListener, ServerResponse } from "node:http"
import type { Socket } from "node:net"
import { Context, Effect } from "effect"
import type { HttpServerRequest } from "effect/http"
import type { WebSocket } from "ws"

export class WebSockets extends Context.Service<
  WebSockets,
  {
    /**
     * Completes the handshake and calls `serve` before any message can arrive; the route's own answer is dropped. False
     * for a request that has asked for no websocket.
     */
    readonly accept: (
      request: HttpServerRequest.HttpServerRequest,
      serve: (socket: WebSocket) => void
    ) => Effect.Effect<boolean>
  }
>()("@kestrune/http/WebSockets") {}

/** Other upgrades, such as to HTTP/2, are only offers: such a request is served as it is. */
export const wantsWebSocket = ({ headers }: IncomingMessage) => headers.upgrade?.toLowerCase() === "websocket"

/** A paste may be a whole chapter. */
const maxPayload = 16 * 1024 * 1024

export type WebSocketTracker = ReturnType<typeof makeWebSocketTracker>

export function makeWebSocketTracker() {
  const handshakes = new WeakMap<object, { request: IncomingMessage; response: ServerResponse; head: Buffer }>()
  /** Node's server waits for these connections when it closes, but no longer ends them. */
  const connections = new Map<Socket, WebSocket | undefined>()
  let isClosing = false

  const onUpgrade = (handle: RequestListener) => (request: IncomingMessage, _socket: unknown, head: Buffer) => {
    const { socket } = request
    connections.set(socket, undefined)
    socket.on("error", () => socket.destroy()).once("close", () => connections.delete(socket))

    // A refusal is an ordinary answer, after which nobody reads the connection.
    const response = new ServerResponse(request)
    response.shouldKeepAlive = false
    response.assignSocket(socket)
    response.once("finish", () => socket.destroySoon())
    handshakes.set(request, { request, response, head })
    handle(request, response)
  }

  const accept: WebSockets["Service"]["accept"] = Effect.fnUntraced(function* ({ source }, serve) {
    const handshake = handshakes.get(source)
    if (handshake === undefined) return false
    const { WebSocketServer } = yield* Effect.promise(() => import("ws"))
    const { request, response, head } = handshake
    const { socket } = request
    response.detachSocket(socket)
    response.end()
    new WebSocketServer({ noServer: true, maxPayload }).handleUpgrade(request, socket, head, (webSocket) => {
      connections.set(socket, webSocket)
      // A broken frame is reported here, and closes the socket by itself.
      webSocket.on("error", () => {})
      if (isClosing) sayGoodbye(webSocket)
      else serve(webSocket)
    })
    return true
  })

  return {
    onUpgrade,
    accept,
    /** Tells every client that the server is going. */
    close: () => {
      isClosing = true
      for (const webSocket of connections.values()) if (webSocket !== undefined) sayGoodbye(webSocket)
    },
    /** Waits for nobody's reply. */
    cut: () => {
      for (const socket of connections.keys()) socket.destroy()
    }
  }
}

/** The reply is hardly waited for: the terminals behind it need the time to end. */
function sayGoodbye(webSocket: WebSocket) {
  webSocket.close(1001, "server closing")
  setTimeout(() => webSocket.terminate(), 100).unref()
}
