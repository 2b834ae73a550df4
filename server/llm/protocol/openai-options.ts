// Options that OpenAI's Chat Completions and Responses protocols have in common.

import { mergeProviderOptions } from "#server/llm/merge.ts"
import type { ProtocolRequest } from "#server/llm/model.ts"

interface OpenAIOptions {
  /** Whether the provider stores the answer. Otherwise, reasoning has to be sent back in encrypted form. */
  readonly store?: boolean
  readonly promptCacheKey?: string
  readonly reasoningEffort?: "none" | "minimal" | "low" | "medium" | "high" | "xhigh"
  readonly reasoningSummary?: string
  /** Additional output to request, such as "reasoning.encrypted_content". */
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
  const usesReasoning = forceReasoning === true || reasoningEffort !== undefined || reasoningSummary !== undefined
  // Reasoning models refuse sampling options.
  const canSample = !usesReasoning || reasoningEffort === "none"
  return {
    options,
    usesReasoning,
    /** Fields with the same name in both protocols. */
    shared: {
      temperature: canSample ? generation.temperature : undefined,
      top_p: canSample ? generation.topP : undefined,
      store,
      service_tier: serviceTier,
      prompt_cache_key: promptCacheKey
    }
  }
}
