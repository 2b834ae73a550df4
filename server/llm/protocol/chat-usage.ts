// Token counts of Chat Completions, with the deviations of some servers.

import { sumIn } from "#server/llm/protocol/wire.ts"

/** Servers may omit fields, or send null or another type. */
export interface ChatUsage {
  readonly prompt_tokens?: unknown
  readonly completion_tokens?: unknown
  readonly total_tokens?: unknown
  /** Moonshot (Kimi) puts the cached tokens here. */
  readonly cached_tokens?: unknown
  readonly prompt_tokens_details?: { readonly cached_tokens?: unknown; readonly cache_write_tokens?: unknown }
  readonly completion_tokens_details?: { readonly reasoning_tokens?: unknown }
}

/** Output tokens including reasoning. xAI doesn't include reasoning in `completion_tokens`, which its total reveals. */
export function outputIn(usage: ChatUsage) {
  const withThinking = sumIn(usage.completion_tokens, usage.completion_tokens_details?.reasoning_tokens)
  return sumIn(usage.prompt_tokens, withThinking) === usage.total_tokens ? withThinking : sumIn(usage.completion_tokens)
}

export const cacheReadIn = (usage: ChatUsage) =>
  sumIn(usage.prompt_tokens_details?.cached_tokens ?? usage.cached_tokens)
