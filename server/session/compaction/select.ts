// Chooses which part of a long conversation is summarised, and which recent part stays as it is.

import type { Part, StoredMessage } from "#common/records/message.ts"
import { PDF_MIME } from "#server/runtime/file/media-type.ts"

/** A prompt and everything up to the next one. Requests for a summary don't count as prompts. */
interface Turn {
  readonly start: number
  readonly end: number
}

interface Selection {
  readonly head: readonly StoredMessage[]
  /** The first message that isn't summarised. */
  readonly tail_start_id?: string
}

/**
 * Counts bytes instead of characters: a Chinese character has three bytes, and one or two of them make a token. Many
 * models count every digit, so that a table of numbers has three times as many tokens as prose of its length.
 */
export function estimateTokens(text: string) {
  const rest = text.replace(/\d/g, "")
  return Math.ceil(Buffer.byteLength(rest) / 4) + text.length - rest.length
}

/** Roughly what providers count for a picture or a page. */
const pageTokens = 1500
/** A page of a paper takes some 30 KB of its PDF file, which is encoded as text here. */
const pageLength = 40_000

/** `length` is that of the encoded file. */
export const attachmentTokens = (mime: string, length: number) =>
  mime === PDF_MIME ? pageTokens * Math.ceil(length / pageLength) : pageTokens

/** Estimates part by part: as encoded text, a picture would count a hundred times too much. */
export const estimateMessage = ({ parts }: StoredMessage) => parts.reduce((sum, part) => sum + partTokens(part), 0)

export const estimateMessages = (messages: readonly StoredMessage[]) =>
  messages.reduce((sum, message) => sum + estimateMessage(message), 0)

export function partTokens(part: Part): number {
  if (part.type === "text" || part.type === "reasoning") return part.ignored ? 0 : estimateTokens(part.text)
  if (part.type === "file") return attachmentTokens(part.mime, part.url.length)
  if (part.type !== "tool") return 0
  const { state } = part
  const call = estimateTokens(JSON.stringify(state.input))
  if (state.status === "error") return call + estimateTokens(state.error)
  if (state.status !== "completed" || state.time.compacted !== undefined) return call
  return (state.attachments ?? []).reduce((sum, file) => sum + partTokens(file), call + estimateTokens(state.output))
}

/**
 * Whether a summary could make the conversation shorter. It can't if there is nothing but earlier summaries and the
 * newest prompt.
 */
export function canShorten(messages: readonly StoredMessage[]) {
  const prompt = messages.findLast((message) => message.info.role === "user" && !isSummaryRequest(message))
  return messages.some(
    (message) =>
      message !== prompt &&
      !isSummaryRequest(message) &&
      !(message.info.role === "assistant" && message.info.summary) &&
      estimateMessage(message) > 0
  )
}

export const isSummaryRequest = ({ parts }: StoredMessage) => parts.some(({ type }) => type === "compaction")

function turns(messages: readonly StoredMessage[]): readonly Turn[] {
  const starts = messages.flatMap((message, index) =>
    message.info.role === "user" && !isSummaryRequest(message) ? [index] : []
  )
  return starts.map((start, turn) => ({ start, end: starts[turn + 1] ?? messages.length }))
}

/**
 * Keeps the newest turns that fit into the budget, and the last steps of the turn that doesn't fit. A prompt without an
 * answer is always kept whole: otherwise the answer to its summary would be taken for the answer to the prompt.
 */
export function select(
  messages: readonly StoredMessage[],
  { budget, tailTurns }: { budget: number; tailTurns?: number }
): Selection {
  const sizes = messages.map(estimateMessage)
  const all = turns(messages)
  const candidates = all.slice(Math.max(all.length - (tailTurns ?? all.length), 0))

  let tailStart = messages.length
  let left = budget
  let openQuestion = 0
  for (const { start, end } of candidates.toReversed()) {
    const turn = sizes.slice(start, end).reduce((sum, size) => sum + size, 0)
    // An answer that the model refused to begin exists, but is empty.
    const isOpenQuestion =
      end === messages.length && messages.every(({ info }, at) => at < start || info.role === "user" || sizes[at] === 0)
    if (isOpenQuestion) openQuestion = start
    if (turn <= left || isOpenQuestion) {
      tailStart = start
      left = Math.max(left - turn, 0)
      continue
    }
    tailStart = splitTurn(sizes, { start, end }, left)
    break
  }

  // Keeping everything would make no room.
  if (tailStart === 0) tailStart = openQuestion
  const first = messages[tailStart]
  return first === undefined || tailStart === 0
    ? { head: messages }
    : { head: messages.slice(0, tailStart), tail_start_id: first.info.id }
}

/**
 * Splits a turn that exceeds the budget. Returns the index of the first message to keep, or the turn's end if not even
 * the last message fits. The prompt is never kept.
 */
function splitTurn(sizes: readonly number[], { start, end }: Turn, budget: number) {
  let first = end
  let left = budget
  for (let index = end - 1; index > start && left > 0 && sizes[index]! <= left; index--) {
    first = index
    left -= sizes[index]!
  }
  return first
}
