// How a request travels, and how the answer comes back.

import type { Effect, Scope } from "effect"
import type { LLMError } from "#server/llm/error.ts"
import type { Fetch, HttpCall } from "#server/llm/transport/call.ts"
import type { RequestExecutor } from "#server/llm/transport/request-executor.ts"
import type { WebSocketExecutor } from "#server/llm/transport/web-socket-executor.ts"

export interface Runtime {
  readonly http: RequestExecutor["Service"]
  readonly webSocket?: WebSocketExecutor["Service"] | undefined
}

/** One event of the provider: its JSON, or what a framing has already made of that. */
export type Frame = string | object

export interface Transport {
  readonly id: string
  /** Sends the request. Closing the scope ends the exchange, whatever still goes on in it. */
  readonly frames: (
    call: HttpCall,
    runtime: Runtime,
    onFrame: (frame: Frame) => void
  ) => Effect.Effect<Incoming, LLMError, Scope.Scope | Fetch>
}

export interface Incoming {
  /** Waits for the next bytes and hands over the frames that they complete; false when nothing more can come. */
  readonly read: () => Promise<boolean>
  /** The answer is over. The exchange may come to its own end, after which the connection can serve the next one. */
  readonly release?: () => void
}
