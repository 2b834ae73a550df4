// What is asked of a model, whichever protocol carries it.

import { type JsonRecord } from "#common/json.ts"
import { type Message, type TextPart } from "#server/llm/message.ts"

export interface GenerationOptions {
  readonly maxTokens?: number
  readonly temperature?: number
  readonly topP?: number
  readonly topK?: number
  readonly frequencyPenalty?: number
  readonly presencePenalty?: number
  readonly seed?: number
  readonly stop?: ReadonlyArray<string>
}

/** By provider family ("openai", "anthropic"); each protocol reads its own. */
export type ProviderOptions = Readonly<Record<string, JsonRecord>>

/** Goes over what the protocol has written. */
export interface HttpOptions {
  readonly body?: JsonRecord
  readonly headers?: Readonly<Record<string, string>>
  readonly query?: Readonly<Record<string, string>>
}

export interface CallOptions {
  readonly generation?: GenerationOptions
  readonly providerOptions?: ProviderOptions
  readonly http?: HttpOptions
}

export interface ToolDefinition {
  readonly name: string
  readonly description: string
  /** A JSON Schema. */
  readonly inputSchema: JsonRecord
}

export interface Conversation {
  readonly system: ReadonlyArray<TextPart>
  readonly messages: ReadonlyArray<Message>
  readonly tools: ReadonlyArray<ToolDefinition>
  /** The model has to call a tool, or this one. */
  readonly toolChoice?: "required" | { readonly name: string }
}

/** What a protocol puts into its own words: the options are merged, the tools fit the model. */
export interface ProtocolRequest extends Conversation {
  readonly model: { readonly id: string; readonly provider: string }
  readonly generation: GenerationOptions
  readonly providerOptions: ProviderOptions
}
