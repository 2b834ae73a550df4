// What a model's answer consists of, whichever provider gives it.

import { type ProviderMetadata, type ToolResultValue } from "#server/llm/tool-output.ts"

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
  readonly providerMetadata?: ProviderMetadata
}

interface Marked {
  readonly id: string
  readonly providerMetadata?: ProviderMetadata
}
interface Call extends Marked {
  readonly name: string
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
  | ({ readonly type: "tool-result"; readonly result: ToolResultValue; readonly providerExecuted?: boolean } & Call)
  | ({ readonly type: "tool-error"; readonly message: string; readonly error?: unknown } & Call)
  | ({ readonly type: "step-finish"; readonly index: number } & Finished)
  | ({ readonly type: "finish" } & Finished)
  | {
      readonly type: "provider-error"
      readonly message: string
      readonly classification?: "context-overflow"
      readonly retryable?: boolean
    }
