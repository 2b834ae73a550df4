// Decides what becomes of the tool results for which a model has refused the conversation.

import type { StoredMessage, ToolPart } from "#common/records/message.ts"
import { estimateMessages, partTokens } from "#server/session/compaction/select.ts"

export type CompletedCall = {
  readonly part: ToolPart
  readonly state: Extract<ToolPart["state"], { status: "completed" }>
}

/** Cutting a shorter text gains nothing: it is never why a conversation is too long for its model. */
export const shortTokens = 1000
/** Room for the summary of everything else, and for the beginning of the answer. */
const summaryTokens = 2000

/** Returns the results that the model hasn't read yet, and the message with their calls. */
export function newestResults(messages: readonly StoredMessage[]) {
  const message = messages.findLast(
    ({ info, parts }) => info.role === "user" || parts.some(({ type }) => type === "tool")
  )
  const results = (message?.parts ?? []).flatMap((part): readonly CompletedCall[] =>
    part.type === "tool" && part.state.status === "completed" && part.state.time.compacted === undefined
      ? [{ part, state: part.state }]
      : []
  )
  return { message, results }
}

/**
 * Returns the newest results that don't fit, even if everything else is summarised, and how many tokens would have fitted
 * if that is known. `window` is the length of the model's context in tokens, or 0 if it is unknown.
 */
export function tooLongResults(messages: readonly StoredMessage[], window: number) {
  const { results } = newestResults(messages)
  const sizes = results.map(({ part }) => partTokens(part))
  const tokens = sizes.reduce((sum, size) => sum + size, 0)
  const instructions = instructionTokens(messages)
  // Without the answer, which is empty or was cut off. A summary makes no room by leaving it out: it is written again.
  const refusedTokens = instructions + estimateMessages(messages.slice(0, -1))
  const isKnown = window > 0 && window < refusedTokens
  // If the model had begun to answer, it has read all this. Otherwise the settings may promise more than it has.
  const hasBegun = messages.at(-1)?.parts.length !== 0
  const readableTokens = hasBegun ? refusedTokens : refusedTokens * 0.75
  const fitting = (isKnown ? window : readableTokens) - instructions - summaryTokens
  // If the answer is longer than the results, the model has to write less at once, not to read less.
  const answerTokens = estimateMessages(messages.slice(-1))
  if (tokens < Math.max(shortTokens, fitting, answerTokens)) return { results: [] }
  return {
    // Short results stay. They may say that a file was changed.
    results: results.filter((_, index) => sizes[index]! > tokens / results.length / 4),
    ...(isKnown && fitting >= shortTokens && { fitting })
  }
}

/** Estimates the length of the instructions and tools: the last prompt that the model has counted, without its messages. */
function instructionTokens(messages: readonly StoredMessage[]) {
  const answerAt = messages.findLastIndex(({ info }) => info.role === "assistant" && info.finish !== undefined)
  const answer = messages[answerAt]?.info
  if (answer?.role !== "assistant") return 0
  const { input, cache } = answer.tokens
  return Math.max(0, input + cache.read + cache.write - estimateMessages(messages.slice(0, answerAt)))
}
