// Which part of a long conversation stays as it is, and which becomes a summary.

import type { Part, StoredMessage } from "#common/message.ts"

/** A message that is no request for a summary, and all that follows until the next one. */
interface Turn {
  readonly start: number
  readonly end: number
}

interface Selection {
  readonly head: readonly StoredMessage[]
  /** The first message that is kept as it is. */
  readonly tail_start_id?: string
}

/** Chinese text has a token for every one or two characters, which are three bytes each. */
export const estimateTokens = (text: string) => Math.ceil(Buffer.byteLength(text) / 4)

/** What providers charge for an attached picture or page, more or less. */
export const attachmentTokens = 1500

/** Part by part: as text, a picture would count a hundred times what it costs. */
const estimate = ({ parts }: StoredMessage) => parts.reduce((sum, part) => sum + partTokens(part), 0)

function partTokens(part: Part) {
  if (part.type === "text") return part.ignored ? 0 : estimateTokens(part.text)
  if (part.type === "reasoning") return estimateTokens(part.text)
  if (part.type === "file") return attachmentTokens
  if (part.type !== "tool") return 0
  const { state } = part
  const call = estimateTokens(JSON.stringify(state.input))
  if (state.status === "error") return call + estimateTokens(state.error)
  if (state.status !== "completed" || state.time.compacted !== undefined) return call
  return call + estimateTokens(state.output) + attachmentTokens * (state.attachments?.length ?? 0)
}

function turns(messages: readonly StoredMessage[]): readonly Turn[] {
  const starts = messages.flatMap(({ info, parts }, index) =>
    info.role === "user" && !parts.some(({ type }) => type === "compaction") ? [index] : []
  )
  return starts.map((start, turn) => ({ start, end: starts[turn + 1] ?? messages.length }))
}

/**
 * Keeps as many of the newest turns as fit into the budget, and of the turn that no longer fits its last steps. A
 * question that nobody has answered yet is kept whole: an answer to its summary would pass for one to the question.
 */
export function select(
  messages: readonly StoredMessage[],
  { budget, tailTurns }: { budget: number; tailTurns?: number }
): Selection {
  const sizes = messages.map(estimate)
  const all = turns(messages)
  const candidates = all.slice(Math.max(all.length - (tailTurns ?? all.length), 0))

  let kept = messages.length
  let left = budget
  let openQuestion = 0
  for (const { start, end } of candidates.toReversed()) {
    const turn = sizes.slice(start, end).reduce((sum, size) => sum + size, 0)
    // An answer that the model refused to begin is there, but says nothing.
    const isOpenQuestion =
      end === messages.length && messages.every(({ info }, at) => at < start || info.role === "user" || sizes[at] === 0)
    if (isOpenQuestion) openQuestion = start
    if (turn <= left || isOpenQuestion) {
      kept = start
      left = Math.max(left - turn, 0)
      continue
    }
    kept = splitTurn(sizes, { start, end }, left)
    break
  }

  // To keep everything would make no room.
  if (kept === 0) kept = openQuestion
  const first = messages[kept]
  return first === undefined || kept === 0
    ? { head: messages }
    : { head: messages.slice(0, kept), tail_start_id: first.info.id }
}

/** Where the last steps of a turn begin that fit into the budget; its end when none does. Its question is never one. */
function splitTurn(sizes: readonly number[], { start, end }: Turn, budget: number) {
  let first = end
  let left = budget
  while (left > 0 && first - 1 > start && sizes[first - 1]! <= left) left -= sizes[--first]!
  return first
}
