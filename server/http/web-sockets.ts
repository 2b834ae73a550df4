// Tracks the WebSockets of a listener. Their requests pass the same checks and routes as all others.

import { type IncomingMessage, type RequestListener, ServerResponse } from "node:http"
import type { Socket } from "node:net"
import { Context, Effect } from "effect"
import type { HttpServerRequest } from "effect/http"
import type { WebSocket } from "ws"

export class WebSockets extends Context.Service<
  WebSockets,
  {
    /**
     * Completes the handshake and calls `serve` before the first message can arrive. The route's own response is
     * ignored. Returns false if the request is no WebSocket upgrade.
     */
    readonly accept: (
      request: HttpServerRequest.HttpServerRequest,
      serve: (socket: WebSocket) => void
    ) => Effect.Effect<boolean>
  }
>()("@kestrune/http/WebSockets") {}

/** Other upgrades, such as to HTTP/2, are optional and ignored. */
export const wantsWebSocket = ({ headers }: IncomingMessage) => headers.upgrade?.toLowerCase() === "websocket"

/** Large enough for pasting a whole chapter. */
const maxPayload = 16 * 1024 * 1024

export type WebSocketTracker = ReturnType<typeof makeWebSocketTracker>

export function makeWebSocketTracker() {
  const handshakes = new WeakMap<object, { request: IncomingMessage; response: ServerResponse; head: Buffer }>()
  /** Node's server waits for these connections when it closes, but doesn't close them. */
  const connections = new Map<Socket, WebSocket | undefined>()
  let isClosing = false

  const onUpgrade = (handle: RequestListener) => (request: IncomingMessage, _socket: unknown, head: Buffer) => {
    const { socket } = request
    connections.set(socket, undefined)
    socket.on("error", () => socket.destroy()).once("close", () => connections.delete(socket))

    // A refusal is a normal response, after which the connection is closed.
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
      // The socket closes by itself after an invalid frame.
      webSocket.on("error", () => {})
      if (isClosing) closeGracefully(webSocket)
      else serve(webSocket)
    })
    return true
  })

  return {
    onUpgrade,
    accept,
    /** Starts closing all WebSockets because the server stops. */
    close: () => {
      isClosing = true
      for (const webSocket of connections.values()) if (webSocket !== undefined) closeGracefully(webSocket)
    },
    /** Closes all connections at once. */
    destroyAll: () => {
      for (const socket of connections.keys()) socket.destroy()
    }
  }
}

/** Waits only briefly for the client's close frame, since the terminals need the remaining time to end. */
function closeGracefully(webSocket: WebSocket) {
  webSocket.close(1001, "server closing")
  setTimeout(() => webSocket.terminate(), 100).unref()
}
