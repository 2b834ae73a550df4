/*
 * Flattens the toolkit's nested token counts into one record, leaving out those that are
 * undefined.
 */
import type { LanguageModelUsage } from "ai"
import { type Usage } from "#server/llm/event.ts"

/** What the toolkit counted; nothing when the provider told no numbers. */
export const readUsage = (counted: LanguageModelUsage): Usage | undefined => {
  const counts = {
    inputTokens: counted.inputTokens,
    outputTokens: counted.outputTokens,
    totalTokens: counted.totalTokens,
    nonCachedInputTokens: counted.inputTokenDetails.noCacheTokens,
    cacheReadInputTokens: counted.inputTokenDetails.cacheReadTokens,
    cacheWriteInputTokens: counted.inputTokenDetails.cacheWriteTokens,
    reasoningTokens: counted.outputTokenDetails.reasoningTokens
  }
  // A count of 0 is kept: `inputTokens` 0 with all others undefined gives { inputTokens: 0 }, not
  // undefined.
  const told = Object.entries(counts).filter(([, count]) => count !== undefined)
  return told.length > 0 ? Object.fromEntries(told) : undefined
}
