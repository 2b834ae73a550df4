// How requests and answers are transferred: over HTTP or a WebSocket.

import type { Effect, Scope } from "effect"
import type { LLMError } from "#server/llm/error.ts"
import type { Fetch, HttpCall } from "#server/llm/transport/call.ts"
import type { RequestExecutor } from "#server/llm/transport/request-executor.ts"
import type { WebSocketExecutor } from "#server/llm/transport/web-socket-executor.ts"

export interface Runtime {
  readonly http: RequestExecutor["Service"]
  readonly webSocket?: WebSocketExecutor["Service"] | undefined
}

/** One event from the provider: its JSON text, or an object if the framing has already parsed it. */
export type Frame = string | object

export interface Transport {
  readonly id: string
  /** Sends the request. Closing the scope aborts it. */
  readonly frames: (
    call: HttpCall,
    runtime: Runtime,
    onFrame: (frame: Frame) => void
  ) => Effect.Effect<Incoming, LLMError, Scope.Scope | Fetch>
}

export interface Incoming {
  /** Waits for the next data, and emits the frames that it completes. Returns false when the answer has ended. */
  readonly read: () => Promise<boolean>
  /**
   * Call it when the answer is complete. It lets the server end the response normally, so that the connection can be
   * reused.
   */
  readonly release?: () => void
}
