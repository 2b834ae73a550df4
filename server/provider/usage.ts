// What a call has used, as the toolkit and the providers report it.

import { isRecord, type JsonRecord } from "#common/json.ts"
import { type Usage } from "#server/llm/event.ts"

/** The token counts in a usage record of the toolkit; nothing when the provider told no numbers. */
export const usage = (value: unknown): Usage | undefined => {
  const counted = recordOf(value)
  const input = recordOf(counted["inputTokenDetails"])
  const counts = {
    inputTokens: counted["inputTokens"],
    outputTokens: counted["outputTokens"],
    totalTokens: counted["totalTokens"],
    reasoningTokens: recordOf(counted["outputTokenDetails"])["reasoningTokens"] ?? counted["reasoningTokens"],
    cacheReadInputTokens: input["cacheReadTokens"] ?? counted["cachedInputTokens"],
    cacheWriteInputTokens: input["cacheWriteTokens"]
  }
  const told = Object.entries(counts).filter(([, count]) => typeof count === "number")
  return told.length > 0 ? Object.fromEntries(told) : undefined
}

/** What Copilot bills for a response, in billionths of its unit. */
export const copilotTotalNanoAiu = (value: unknown): number | undefined => {
  const raw = recordOf(value)
  const total = recordOf(raw["copilot_usage"] ?? recordOf(raw["response"])["copilot_usage"])["total_nano_aiu"]
  return typeof total === "number" && Number.isFinite(total) && total >= 0 ? total : undefined
}

const recordOf = (value: unknown): JsonRecord => (isRecord(value) ? value : {})
