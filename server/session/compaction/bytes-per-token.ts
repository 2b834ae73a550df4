// Measures how long the text of a conversation is for its model, which only the model can count.

import type { AssistantMessage, StoredMessage } from "#common/records/message.ts"
import { serialize } from "#server/session/compaction/text.ts"

/**
 * Only tables of numbers have fewer bytes in a token, and prose in no language has many more than four. A request that is
 * too long because of such tables is sent again with half of the text.
 */
export const minBytesPerToken = 2
const maxBytesPerToken = 4
/** The summary may leave out more of the prose than of the tables. */
const safety = 0.9

/**
 * Returns how many bytes of this conversation the model has counted as a token. English has twice as many as numbers, and
 * Chinese differs from model to model.
 */
export function bytesPerToken(
  messages: readonly StoredMessage[],
  model: { readonly id: string; readonly providerID: string }
): number {
  const answerAt = messages.findLastIndex(
    ({ info }) =>
      info.role === "assistant" &&
      info.summary !== true &&
      promptTokens(info) > 0 &&
      info.modelID === model.id &&
      info.providerID === model.providerID
  )
  const answer = messages[answerAt]?.info
  if (answer?.role !== "assistant") return minBytesPerToken
  const ratio = textBytes(messages.slice(0, answerAt)) / promptTokens(answer)
  // A local server may have cut the conversation before it counted.
  if (ratio > maxBytesPerToken * 1.25) return minBytesPerToken
  return Math.max(Math.min(ratio, maxBytesPerToken) * safety, minBytesPerToken)
}

const promptTokens = ({ tokens: { input, cache } }: AssistantMessage) => input + cache.read + cache.write

/** Leaves out pictures, and thoughts, which aren't sent again to every model. So the ratio is rather too low. */
const textBytes = (messages: readonly StoredMessage[]) =>
  messages.reduce((sum, { info, parts }) => {
    const sentParts = parts.filter(({ type }) => type !== "reasoning")
    return sum + Buffer.byteLength(serialize({ info, parts: sentParts }))
  }, 0)
