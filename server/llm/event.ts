// The events of a model's answer, the same for every provider.

import type { ProviderMetadata, ToolOutput, ToolResultValue } from "#server/llm/tool-output.ts"

export type FinishReason = "stop" | "length" | "tool-calls" | "content-filter" | "error" | "unknown"

/** Token counts. Input includes cached tokens, output includes reasoning tokens. */
export interface Usage {
  readonly inputTokens?: number
  readonly outputTokens?: number
  readonly nonCachedInputTokens?: number
  readonly cacheReadInputTokens?: number
  readonly cacheWriteInputTokens?: number
  readonly reasoningTokens?: number
  readonly totalTokens?: number
  /** The counts as the provider sent them. */
  readonly providerMetadata?: ProviderMetadata
}

export const visibleOutputTokens = ({ outputTokens = 0, reasoningTokens = 0 }: Usage) =>
  Math.max(outputTokens - reasoningTokens, 0)

interface BlockFields {
  readonly id: string
  readonly providerMetadata?: ProviderMetadata
}
interface ToolFields extends BlockFields {
  readonly name: string
}
interface ToolResultFields {
  readonly result: ToolResultValue
  /** Set only for tools that ran in this process. */
  readonly output?: ToolOutput
}
interface FinishFields {
  readonly reason: FinishReason
  readonly usage?: Usage
  readonly providerMetadata?: ProviderMetadata
}

/** Every block has a start event before its first delta, and an end event before the answer finishes. */
export type LLMEvent =
  | ({ readonly type: "text-start" | "text-end" | "reasoning-start" | "reasoning-end" } & BlockFields)
  | ({ readonly type: "text-delta" | "reasoning-delta"; readonly text: string } & BlockFields)
  | ({ readonly type: "tool-input-start" | "tool-input-end"; readonly providerExecuted?: boolean } & ToolFields)
  | ({ readonly type: "tool-input-delta"; readonly text: string } & ToolFields)
  | ({ readonly type: "tool-call"; readonly input: unknown; readonly providerExecuted?: boolean } & ToolFields)
  | ({ readonly type: "tool-result"; readonly providerExecuted?: boolean } & ToolFields & ToolResultFields)
  | ({ readonly type: "tool-error"; readonly message: string; readonly error?: unknown } & ToolFields)
  | ({ readonly type: "step-finish"; readonly index: number } & FinishFields)
  | ({ readonly type: "finish" } & FinishFields)
  | {
      readonly type: "provider-error"
      readonly message: string
      readonly classification?: "context-overflow"
      readonly retryable?: boolean
    }

const types = {
  textStart: "text-start",
  textDelta: "text-delta",
  textEnd: "text-end",
  reasoningStart: "reasoning-start",
  reasoningDelta: "reasoning-delta",
  reasoningEnd: "reasoning-end",
  toolInputStart: "tool-input-start",
  toolInputDelta: "tool-input-delta",
  toolInputEnd: "tool-input-end",
  toolCall: "tool-call",
  toolResult: "tool-result",
  toolError: "tool-error",
  stepFinish: "step-finish",
  finish: "finish",
  providerError: "provider-error"
} as const

type Name = keyof typeof types
type EventNamed<N extends Name> = LLMEvent & { readonly type: (typeof types)[N] }
type Constructors = { readonly [N in Name]: (fields: Omit<EventNamed<N>, "type">) => EventNamed<N> }
type Guards = { readonly [N in Name]: (event: LLMEvent) => event is EventNamed<N> }

const forEachType = (make: (type: LLMEvent["type"]) => unknown) =>
  Object.fromEntries(Object.entries(types).map(([name, type]) => [name, make(type)]))

/** A constructor for each event type (`LLMEvent.textDelta`) and a type guard (`LLMEvent.is.textDelta`). */
export const LLMEvent = {
  ...(forEachType((type) => (fields: object) => ({ ...fields, type })) as Constructors),
  is: forEachType((type) => (event: LLMEvent) => event.type === type) as Guards
}
