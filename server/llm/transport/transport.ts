// How a request travels, and how the answer comes back.

import { Context, type Effect, type Scope } from "effect"
import { type LLMError } from "#server/llm/error.ts"

export interface HttpCall {
  readonly url: string
  /** Names are in lower case. */
  readonly headers: Readonly<Record<string, string>>
  readonly body: string
}

/** Sends what goes over HTTP, and keeps the time limits: there are no others. */
export class Fetch extends Context.Service<Fetch, typeof fetch>()("@kestrune/LLM/Fetch") {}

/** Sends the request. Closing the scope ends the exchange, whatever still goes on in it. */
export type Transport = (
  call: HttpCall,
  onEvent: (event: unknown) => void
) => Effect.Effect<Incoming, LLMError, Scope.Scope | Fetch>

export interface Incoming {
  /** Waits for the next bytes and hands over the events that they complete; false when nothing more can come. */
  readonly read: () => Promise<boolean>
  /** Lets the exchange come to its own end, after which the connection can serve the next one. */
  readonly finish?: () => Promise<unknown>
}
