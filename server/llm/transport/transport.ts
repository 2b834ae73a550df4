// How a request travels, and how the answer comes back.

import { Context, type Effect, type Scope } from "effect"
import { type LLMError } from "#server/llm/error.ts"
import { type StringRecord } from "#server/llm/request.ts"
import { type RequestExecutor } from "#server/llm/transport/request-executor.ts"
import { type WebSocketExecutor } from "#server/llm/transport/web-socket-executor.ts"

export interface HttpCall {
  readonly url: string
  /** Names are in lower case. */
  readonly headers: StringRecord
  readonly body: string
  readonly retries?: number | undefined
}

/** Sends what goes over HTTP, and keeps the time limits: there are no others. */
export class Fetch extends Context.Service<Fetch, typeof fetch>()("@kestrune/LLM/Fetch") {}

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
