// Sends the request as one WebSocket message. Each message that the server sends is one event.

import { Effect } from "effect"
import type { Transport } from "#server/llm/transport/transport.ts"
import { socketError } from "#server/llm/transport/web-socket-executor.ts"

export const webSocketJson: Transport = {
  id: "websocket-json",
  frames: Effect.fnUntraced(function* (call, { webSocket }, onFrame) {
    if (webSocket === undefined) {
      return yield* socketError(call, "websocket", "WebSocket JSON transport requires WebSocketExecutor.Service")
    }
    const { sendText, messages, close } = yield* webSocket.open(call)
    yield* sendText(call.body)

    const read = async () => {
      const arrived = await messages()
      for (const message of arrived ?? []) onFrame(message)
      return arrived !== undefined
    }
    return { read, release: close }
  })
}
