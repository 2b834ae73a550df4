// What a model's answer consists of, whichever provider gives it.

import type { ProviderMetadata, ToolOutput, ToolResultValue } from "#server/llm/tool-output.ts"

export type FinishReason = "stop" | "length" | "tool-calls" | "content-filter" | "error" | "unknown"

/** Counts in tokens. Input includes cached tokens, output includes thinking. */
export interface Usage {
  readonly inputTokens?: number
  readonly outputTokens?: number
  readonly nonCachedInputTokens?: number
  readonly cacheReadInputTokens?: number
  readonly cacheWriteInputTokens?: number
  readonly reasoningTokens?: number
  readonly totalTokens?: number
  /** The counts as the provider told them. */
  readonly providerMetadata?: ProviderMetadata
}

export const visibleOutputTokens = ({ outputTokens = 0, reasoningTokens = 0 }: Usage) =>
  Math.max(outputTokens - reasoningTokens, 0)

interface Marked {
  readonly id: string
  readonly providerMetadata?: ProviderMetadata
}
interface Call extends Marked {
  readonly name: string
}
interface Settled {
  readonly result: ToolResultValue
  /** Of a tool that has run here. */
  readonly output?: ToolOutput
}
interface Finished {
  readonly reason: FinishReason
  readonly usage?: Usage
  readonly providerMetadata?: ProviderMetadata
}

/** A block is started before anything else names it, and ended before the answer finishes. */
export type LLMEvent =
  | ({ readonly type: "text-start" | "text-end" | "reasoning-start" | "reasoning-end" } & Marked)
  | ({ readonly type: "text-delta" | "reasoning-delta"; readonly text: string } & Marked)
  | ({ readonly type: "tool-input-start" | "tool-input-end"; readonly providerExecuted?: boolean } & Call)
  | ({ readonly type: "tool-input-delta"; readonly text: string } & Call)
  | ({ readonly type: "tool-call"; readonly input: unknown; readonly providerExecuted?: boolean } & Call)
  | ({ readonly type: "tool-result"; readonly providerExecuted?: boolean } & Call & Settled)
  | ({ readonly type: "tool-error"; readonly message: string; readonly error?: unknown } & Call)
  | ({ readonly type: "step-finish"; readonly index: number } & Finished)
  | ({ readonly type: "finish" } & Finished)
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
type Named<N extends Name> = LLMEvent & { readonly type: (typeof types)[N] }
type Constructors = { readonly [N in Name]: (fields: Omit<Named<N>, "type">) => Named<N> }
type Guards = { readonly [N in Name]: (event: LLMEvent) => event is Named<N> }

const forEachType = (make: (type: LLMEvent["type"]) => unknown) =>
  Object.fromEntries(Object.entries(types).map(([name, type]) => [name, make(type)]))

/** For each type a constructor, and under `is` a guard: `LLMEvent.textDelta`, `LLMEvent.is.textDelta`. */
export const LLMEvent = {
  ...(forEachType((type) => (fields: object) => ({ ...fields, type })) as Constructors),
  is: forEachType((type) => (event: LLMEvent) => event.type === type) as Guards
}
