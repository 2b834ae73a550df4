// The parts of a request that don't depend on the protocol.

import type { JsonRecord } from "#common/json.ts"
import type { CacheHint, Message, SystemPart } from "#server/llm/message.ts"

export interface GenerationOptions {
  readonly maxTokens?: number
  readonly temperature?: number
  readonly topP?: number
  readonly topK?: number
  readonly frequencyPenalty?: number
  readonly presencePenalty?: number
  readonly seed?: number
  readonly stop?: readonly string[]
}

/** Keys are provider families ("openai", "anthropic"). Each protocol reads its own. */
export type ProviderOptions = Readonly<Record<string, JsonRecord>>

export type StringRecord = Readonly<Record<string, string>>

/** Merged into the request that the protocol has built, and takes precedence. */
export interface HttpOptions {
  readonly body?: JsonRecord | undefined
  readonly headers?: StringRecord | undefined
  readonly query?: StringRecord | undefined
}

/** Options that can be set on a route, a model and a request. The request takes precedence, then the model. */
export interface CallOptions {
  readonly generation?: GenerationOptions | undefined
  readonly providerOptions?: ProviderOptions | undefined
  readonly http?: HttpOptions | undefined
}

export interface ToolDefinition {
  readonly name: string
  readonly description: string
  /** `inputSchema` and `outputSchema` are JSON Schemas. */
  readonly inputSchema: JsonRecord
  readonly outputSchema?: JsonRecord
  readonly cache?: CacheHint
}

type ToolMode = "auto" | "none" | "required"
export type ToolChoice = { readonly type: ToolMode } | { readonly type: "tool"; readonly name: string }
/** Also accepts the toolkit's form, with `toolName`. */
export type ToolChoiceInput = ToolChoice | ToolMode | { readonly type: "tool"; readonly toolName: string }

export const ToolChoice = {
  /** Forces the model to call this tool. */
  named: (name: string): ToolChoice => ({ type: "tool", name }),
  make(choice: ToolChoiceInput): ToolChoice {
    if (typeof choice === "string") return { type: choice }
    return "toolName" in choice ? ToolChoice.named(choice.toolName) : choice
  }
}

export interface Conversation {
  readonly system: readonly SystemPart[]
  readonly messages: readonly Message[]
  readonly tools: readonly ToolDefinition[]
  readonly toolChoice?: ToolChoice | undefined
}

/** Which parts of a request to mark for the provider's cache. */
export interface CacheMarks {
  /** `tools` and `system` mark the last tool and the last system part. */
  readonly tools?: boolean
  readonly system?: boolean
  readonly messages?: "latest-user-message" | "latest-assistant" | { readonly tail: number }
  readonly ttlSeconds?: number
}
export type CachePolicy = "auto" | "none" | CacheMarks
