// Reads the account's balance, and calculates how full a model's context is.

import { recordOf } from "#common/json.ts"
import type { AssistantMessage, Message } from "#common/records/message.ts"

/** Unknown figures are null. */
interface UsageFigures {
  /** The sum of both kinds of coins. */
  coins: number | null
  permanentCoins: number | null
  memberCoins: number | null
  /** The free model tokens that are left. */
  tokens: number | null
}

const USUAL_CONTEXT_TOKENS = 200_000

export function readUsage(value: unknown): UsageFigures {
  const answer = recordOf(value)
  const billing = recordOf(answer["billing"] ?? recordOf(answer["data"])["billing"])
  const { balance, free_tokens_remaining: tokens } = billing["error"] ? recordOf(undefined) : billing
  const { coins, vip_coins: member } = recordOf(balance)
  const permanentCoins = parseAmount(coins)
  const memberCoins = (member ?? null) === null && permanentCoins !== null ? 0 : parseAmount(member)
  return {
    coins: permanentCoins === null || memberCoins === null ? null : Number((permanentCoins + memberCoins).toFixed(4)),
    permanentCoins,
    memberCoins,
    tokens: parseAmount(tokens)
  }
}

export function calculateContextUsage(usedTokens: number, limit: number) {
  const contextLimit = limit > 0 ? limit : USUAL_CONTEXT_TOKENS
  const usedPercent = Math.min(100, Math.max(0, Math.round((usedTokens * 100) / contextLimit)))
  return {
    usedPercent,
    remainingPercent: 100 - usedPercent,
    remainingTokens: Math.max(0, contextLimit - usedTokens),
    tone: usedPercent >= 85 ? "danger" : usedPercent >= 70 ? "warning" : "normal"
  } as const
}

/** Returns the tokens of the last model call with output. Until messages are loaded, the session's count is used. */
export function usedTokens(messages: readonly Message[], session: AssistantMessage["tokens"] | undefined) {
  const last = messages.findLast((each) => each.role === "assistant" && each.tokens.output > 0)
  if (last?.role !== "assistant") return session ? session.input + session.output + session.reasoning : 0
  const { input, output, reasoning, cache } = last.tokens
  // A compaction reads the whole conversation, but only its summary stays in the context.
  return last.summary ? output : input + output + reasoning + cache.read + cache.write
}

/** Depending on the answer, the cloud sends amounts as numbers or as decimal strings. */
function parseAmount(value: unknown) {
  const number = typeof value === "string" && /^-?\d+(\.\d+)?$/.test(value) ? Number(value) : value
  return typeof number === "number" && Number.isFinite(number) ? number : null
}
