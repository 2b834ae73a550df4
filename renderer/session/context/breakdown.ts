// Estimates how the model's context is divided between the system prompt, messages and tools.

import { countNeededMessages } from "#common/compaction.ts"
import type { Message, Part } from "#common/records/message.ts"

const KINDS = ["system", "user", "assistant", "tool"] as const
const BYTES_PER_TOKEN = 4
const BYTES_PER_TOOL_ARGUMENT = 16

const encoder = new TextEncoder()

/** Leaves out the messages that a summary has replaced. */
export function messagesInContext(messages: readonly Message[], parts: Readonly<Record<string, readonly Part[]>>) {
  // countNeededMessages gets the newest message first, so a reversed copy is built and the
  // caller's array keeps its order. A message whose parts aren't loaded counts as having none.
  const newestFirst = messages.map((info) => ({ info, parts: parts[info.id] ?? [] })).reverse()
  // The count is taken from the end of the chronological list. Undefined keeps the whole list.
  return messages.slice(-(countNeededMessages(newestFirst) ?? messages.length))
}

/**
 * Turns bytes into estimated tokens per kind, shrinks them if they exceed the real input count,
 * and gives what is left to "other", so the shares add up to that count.
 */
export function estimateSessionContextBreakdown(input: {
  messages: readonly Message[]
  parts: Readonly<Record<string, readonly Part[]>>
  /** The number of input tokens to divide. */
  input: number | undefined
  systemPrompt?: string | undefined
}) {
  const inputTokens = input.input
  // Zero would also be the divisor of the widths below.
  if (!inputTokens) return []
  const bytes = { system: bytesOf(input.systemPrompt ?? ""), user: 0, assistant: 0, tool: 0 }
  for (const { id, role } of input.messages) {
    // A tool part counts as "tool", whatever the role of its message.
    for (const part of input.parts[id] ?? []) bytes[part.type === "tool" ? "tool" : role] += bytesOfPart(part)
  }

  const estimates = KINDS.map((key) => ({ key, tokens: Math.ceil(bytes[key] / BYTES_PER_TOKEN) }))
  // Taking the larger number means estimates are only ever scaled down: 800 estimated tokens stay
  // as they are for an input of 1000, but are halved for 400.
  const estimatedTotal = Math.max(inputTokens, sumOf(estimates))
  // Rounding down keeps the sum within inputTokens, so the rest for "other" can't be negative.
  const scaledEstimates = estimates.map(({ key, tokens }) => ({
    key,
    tokens: Math.floor((tokens * inputTokens) / estimatedTotal)
  }))
  return [...scaledEstimates, { key: "other" as const, tokens: inputTokens - sumOf(scaledEstimates) }]
    .filter(({ tokens }) => tokens > 0)
    .map(({ key, tokens }) => {
      // The width stays unrounded so that the segments fill the bar. Only the printed percentage
      // is rounded, to one decimal.
      const width = (tokens / inputTokens) * 100
      return { key, tokens, width, percent: Math.round(width * 10) / 10 }
    })
}

function bytesOfPart(part: Part) {
  if (part.type === "text" || part.type === "reasoning") return bytesOf(part.text)
  if (part.type !== "tool") return 0
  const { state } = part
  // Each top-level argument counts as a flat 16 bytes, however long its value is.
  const argumentBytes = Object.keys(state.input).length * BYTES_PER_TOOL_ARGUMENT
  if (state.status === "pending") return argumentBytes + bytesOf(state.raw)
  if (state.status === "completed") return argumentBytes + bytesOf(state.output)
  return argumentBytes + (state.status === "error" ? bytesOf(state.error) : 0)
}

/** Counts bytes, because counting characters would underestimate Chinese text by two thirds. */
const bytesOf = (text: string) => encoder.encode(text).length

const sumOf = (shares: readonly { tokens: number }[]) => shares.reduce((sum, { tokens }) => sum + tokens, 0)
