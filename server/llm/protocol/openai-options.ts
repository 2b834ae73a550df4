// What OpenAI's models are told beside the conversation, in either of its protocols.

import { type ProtocolRequest } from "#server/llm/request.ts"

export const openAIOptions = ({ generation, providerOptions }: ProtocolRequest) => {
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
