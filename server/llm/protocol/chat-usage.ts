// The token counts of Chat Completions, which not every server tells as OpenAI does.

import { sumIn } from "#server/llm/protocol/wire.ts"

/** Any of it can be missing, null, or something else. */
export interface ChatUsage {
  readonly prompt_tokens?: unknown
  readonly completion_tokens?: unknown
  readonly total_tokens?: unknown
  /** Kimi's place for it. */
  readonly cached_tokens?: unknown
  readonly prompt_tokens_details?: { readonly cached_tokens?: unknown; readonly cache_write_tokens?: unknown }
  readonly completion_tokens_details?: { readonly reasoning_tokens?: unknown }
}

/** All that the model has written. xAI counts its thinking beside the completion, as its total shows. */
export function outputIn(usage: ChatUsage) {
  const withThinking = sumIn(usage.completion_tokens, usage.completion_tokens_details?.reasoning_tokens)
  return sumIn(usage.prompt_tokens, withThinking) === usage.total_tokens ? withThinking : sumIn(usage.completion_tokens)
}

export const cacheReadIn = (usage: ChatUsage) =>
  sumIn(usage.prompt_tokens_details?.cached_tokens ?? usage.cached_tokens)
