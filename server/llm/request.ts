// What is asked of a model, whichever protocol carries it.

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

/** By provider family ("openai", "anthropic"); each protocol reads its own. */
export type ProviderOptions = Readonly<Record<string, JsonRecord>>

export type StringRecord = Readonly<Record<string, string>>

/** Goes over what the protocol has written. */
export interface HttpOptions {
  readonly body?: JsonRecord | undefined
  readonly headers?: StringRecord | undefined
  readonly query?: StringRecord | undefined
}

/** A route has these, a model and a request; the later one holds. */
export interface CallOptions {
  readonly generation?: GenerationOptions | undefined
  readonly providerOptions?: ProviderOptions | undefined
  readonly http?: HttpOptions | undefined
}

export interface ToolDefinition {
  readonly name: string
  readonly description: string
  /** A JSON Schema, as is the next. */
  readonly inputSchema: JsonRecord
  readonly outputSchema?: JsonRecord
  readonly cache?: CacheHint
}

type ToolMode = "auto" | "none" | "required"
export type ToolChoice = { readonly type: ToolMode } | { readonly type: "tool"; readonly name: string }
/** Also as the toolkit writes it. */
export type ToolChoiceInput = ToolChoice | ToolMode | { readonly type: "tool"; readonly toolName: string }

export const ToolChoice = {
  /** The model has to call this tool. */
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

/** Which parts of a request are marked for the provider's cache. */
export interface CacheMarks {
  /** The last one, as with `system`. */
  readonly tools?: boolean
  readonly system?: boolean
  readonly messages?: "latest-user-message" | "latest-assistant" | { readonly tail: number }
  readonly ttlSeconds?: number
}
export type CachePolicy = "auto" | "none" | CacheMarks
