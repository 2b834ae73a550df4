// What OpenAI's models are told beside the conversation, in either of its protocols.

import { mergeProviderOptions } from "#server/llm/merge-options.ts"
import type { ProtocolRequest } from "#server/llm/model.ts"

interface OpenAIOptions {
  /** Whether the provider keeps the answer. When it does not, thinking comes back to it in cipher. */
  readonly store?: boolean
  readonly promptCacheKey?: string
  readonly reasoningEffort?: "none" | "minimal" | "low" | "medium" | "high" | "xhigh"
  readonly reasoningSummary?: string
  /** What the answer holds only on request, such as "reasoning.encrypted_content". */
  readonly include?: readonly string[]
  readonly textVerbosity?: "low" | "medium" | "high"
  readonly serviceTier?: "auto" | "default" | "flex" | "priority"
}

export function openAIProviderOptions(options: OpenAIOptions) {
  const { store, promptCacheKey, reasoningEffort, reasoningSummary, include, textVerbosity, serviceTier } = options
  return mergeProviderOptions({
    openai: { store, promptCacheKey, reasoningEffort, reasoningSummary, include, textVerbosity, serviceTier }
  })
}

export function openAIOptions({ generation, providerOptions }: ProtocolRequest) {
  const options = providerOptions["openai"] ?? {}
  const { forceReasoning, reasoningEffort, reasoningSummary, store, serviceTier, promptCacheKey } = options
  const thinks = forceReasoning === true || reasoningEffort !== undefined || reasoningSummary !== undefined
  // Models that think refuse these.
  const canSample = !thinks || reasoningEffort === "none"
  return {
    options,
    thinks,
    /** Members that both protocols call the same. */
    shared: {
      temperature: canSample ? generation.temperature : undefined,
      top_p: canSample ? generation.topP : undefined,
      store,
      service_tier: serviceTier,
      prompt_cache_key: promptCacheKey
    }
  }
}
