// A model and the way to it, and a request to it.

import { type Protocol } from "#server/llm/protocol/protocol.ts"
import { type CallOptions, type Conversation } from "#server/llm/request.ts"
import { type Auth } from "#server/llm/transport/auth.ts"

/** Made by the facades. */
export interface Model {
  /** As the provider names it. */
  readonly id: string
  readonly provider: string
  readonly protocol: Protocol
  readonly baseURL: string
  readonly auth?: Auth
  /** What a request leaves open. */
  readonly defaults?: CallOptions
  /** The dialect of JSON Schema that this family of models takes, where it is not the protocol's. */
  readonly toolSchema?: "gemini" | "moonshot"
}

export interface LLMRequest extends Conversation, CallOptions {
  readonly model: Model
  /** Marks the beginning of the conversation for the provider's cache, where the protocol has marks. */
  readonly cache?: "auto"
}
