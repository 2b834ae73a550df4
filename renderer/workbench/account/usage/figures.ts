// What the account has left, and how full a model's context is.

import { isRecord } from "#common/json.ts"
import type { AssistantMessage, Message } from "#common/message.ts"

/** Null is a missing figure. */
interface UsageFigures {
  /** The two kinds together. */
  coins: number | null
  permanentCoins: number | null
  memberCoins: number | null
  /** Free model tokens. */
  tokens: number | null
}

const USUAL_CONTEXT_TOKENS = 200_000

export function readUsage(value: unknown): UsageFigures {
  const answer = members(value)
  const billing = members(answer["billing"] ?? members(answer["data"])["billing"])
  const { balance, free_tokens_remaining: tokens } = billing["error"] ? members(undefined) : billing
  const { coins, vip_coins: member } = members(balance)
  const permanentCoins = figure(coins)
  const memberCoins = (member ?? null) === null && permanentCoins !== null ? 0 : figure(member)
  return {
    coins: permanentCoins === null || memberCoins === null ? null : Number((permanentCoins + memberCoins).toFixed(4)),
    permanentCoins,
    memberCoins,
    tokens: figure(tokens)
  }
}

export function calculateContextUsage(usedTokens: number, limit: number) {
  const room = limit > 0 ? limit : USUAL_CONTEXT_TOKENS
  const usedPercent = Math.min(100, Math.max(0, Math.round((usedTokens * 100) / room)))
  return {
    usedPercent,
    remainingPercent: 100 - usedPercent,
    remainingTokens: Math.max(0, room - usedTokens),
    tone: usedPercent >= 85 ? "danger" : usedPercent >= 70 ? "warning" : "normal"
  } as const
}

/** Those of the last model call that gave output. Until the messages are read, the session's own count stands in. */
export function usedTokens(messages: readonly Message[], session: AssistantMessage["tokens"] | undefined) {
  const last = messages.findLast((each) => each.role === "assistant" && each.tokens.output > 0)
  if (last?.role !== "assistant") return session ? session.input + session.output + session.reasoning : 0
  const { input, output, reasoning, cache } = last.tokens
  // A compaction has read the whole conversation, of which only its summary goes on.
  return last.summary ? output : input + output + reasoning + cache.read + cache.write
}

const members = (value: unknown) => (isRecord(value) ? value : {})

/** The cloud writes amounts as numbers in some answers and as decimal text in others. */
function figure(value: unknown) {
  const number = typeof value === "string" && /^-?\d+(\.\d+)?$/.test(value) ? Number(value) : value
  return typeof number === "number" && Number.isFinite(number) ? number : null
}
