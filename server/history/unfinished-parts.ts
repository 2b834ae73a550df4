// Parts in the making. The database is a little behind them, and after a crash it holds some that nobody goes on with.

import { Effect } from "effect"
import { type Part, type ReasoningPart, type TextPart, type ToolState } from "#common/message.ts"

/** Texts that are further than the database, by the identifiers of their parts. */
const growing = new Map<string, TextPart | ReasoningPart>()
/** The tool calls of this process. Others that look open were cut off with theirs. */
const ownCalls = new Set<string>()

export const grow = (part: TextPart | ReasoningPart) => void growing.set(part.id, part)

/** To be called before a part is stored. */
export const begin = (part: Part) => {
  if (part.type === "tool" && isOpen(part.state)) ownCalls.add(part.id)
}

/** To be called when a part has been stored. */
export const stored = (part: Part) =>
  Effect.sync(() => {
    growing.delete(part.id)
    // A reader may still hold the row from before the call's end.
    if (part.type === "tool" && !isOpen(part.state)) setTimeout(forget, 60_000, part.id).unref()
  })

const forget = (partID: string) => ownCalls.delete(partID)

/**
 * Makes what was read of a part what it is. To be called before the reading: a text that grows meanwhile may be stored
 * by then, and is longer there.
 */
export const asTheyAre = () => {
  const texts = new Map(growing)
  return (part: Part, now: number): Part => {
    if (part.type === "tool") return isOpen(part.state) && !ownCalls.has(part.id) ? cutOff(part, now) : part
    const ahead = texts.get(part.id)
    return ahead !== undefined && "text" in part && ahead.text.length > part.text.length ? ahead : part
  }
}

/** Nobody will settle the call any more. */
export const cutOff = <A extends Part>(part: A, now: number): A =>
  part.type === "tool" && isOpen(part.state) ? { ...part, state: aborted(part.state, now) } : part

const isOpen = ({ status }: ToolState) => status === "pending" || status === "running"

/** The state of a call whose tool has not told its end. */
export const aborted = (state: ToolState, now: number): ToolState => {
  const start = "time" in state ? state.time.start : now
  return {
    status: "error",
    input: state.input,
    error: "Tool execution aborted",
    metadata: { ...("metadata" in state && state.metadata), interrupted: true },
    time: { start, end: Math.max(start, now) }
  }
}
