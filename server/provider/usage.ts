// Token counts and billed amounts from the toolkit's and the providers' reports.

import type { LanguageModelV4Usage } from "@ai-sdk/provider"
import { recordOf } from "#common/json.ts"
import type { Usage } from "#server/llm/event.ts"
import { cachedTokensIn, outputTokensIn } from "#server/llm/protocol/chat-compatibility.ts"

/** Converts the toolkit's token counts. Returns undefined if there are none. */
export function usage({ inputTokens: input, outputTokens: output, raw = {} }: LanguageModelV4Usage): Usage | undefined {
  // Corrects deviations that the packages ignore, as they read Chat Completions by OpenAI's definition.
  const outputCount = raw["completion_tokens"] === output.total ? (outputTokensIn(raw) ?? output.total) : output.total
  const counts = {
    inputTokens: input.total,
    outputTokens: outputCount,
    totalTokens: (input.total ?? outputCount) === undefined ? undefined : (input.total ?? 0) + (outputCount ?? 0),
    reasoningTokens: output.reasoning,
    cacheReadInputTokens: input.cacheRead || (cachedTokensIn(raw) ?? input.cacheRead),
    cacheWriteInputTokens: input.cacheWrite
  }
  const numericCounts = Object.entries(counts).filter(([, count]) => typeof count === "number")
  return numericCounts.length > 0 ? Object.fromEntries(numericCounts) : undefined
}

/** The amount that Copilot bills for a response, in billionths of its billing unit. */
export function copilotTotalNanoAiu(value: unknown): number | undefined {
  const raw = recordOf(value)
  const total = recordOf(raw["copilot_usage"] ?? recordOf(raw["response"])["copilot_usage"])["total_nano_aiu"]
  return typeof total === "number" && Number.isFinite(total) && total >= 0 ? total : undefined
}
