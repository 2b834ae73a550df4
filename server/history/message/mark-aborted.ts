// Ends answers that were left unfinished because their server died. The end is stored once, as events, and looks like
// an abort.

import { Effect } from "effect"
import { prefixes } from "#common/identifier.ts"
import { Event } from "#common/records/event.ts"
import { MessageAbortedError, type Part, type StoredMessage, type ToolState } from "#common/records/message.ts"
import type { EventBus, PublishOptions } from "#server/runtime/event/event.ts"
import { Flag } from "#server/runtime/flag.ts"

/** Whether the server of the session's workspace writes the message, and this server only holds a copy. */
export const isWrittenElsewhere = ({
  server,
  workspace_id
}: {
  readonly server: string | null
  readonly workspace_id: string | null
}) =>
  server !== null &&
  server.startsWith(prefixes.workspace) &&
  (server === workspace_id) !== (server === Flag.KESTRUNE_WORKSPACE_ID)

export const isUnfinished = ({ info, parts }: StoredMessage) =>
  info.role === "assistant" && (info.time.completed === undefined || parts.some(isOpenCall))

/**
 * Returns the message with everything unfinished in it marked as aborted. Unchanged objects keep their identity, so
 * that callers can compare them.
 */
export function markAborted(message: StoredMessage, now: number): StoredMessage {
  const { info, parts } = message
  if (info.role !== "assistant" || !isUnfinished(message)) return message
  const isWhole = info.finish !== undefined && !parts.some(isOpenCall)
  const error = isWhole ? undefined : new MessageAbortedError({ message: "Aborted" }).toObject()
  const time = { ...info.time, completed: Math.max(info.time.created, now) }
  const isOpen = info.time.completed === undefined
  return {
    info: isOpen ? { ...(error && { error }), ...info, time } : info,
    parts: (isOpen ? showLongerAttempt(parts) : parts).map((part) => endPart(part, now))
  }
}

/** Stores the changes that `markAborted` makes, and returns its result. */
export const storeAborted = Effect.fnUntraced(function* (
  events: EventBus,
  message: StoredMessage,
  endedAt: number,
  options: PublishOptions
) {
  const { sessionID } = message.info
  const { info, parts } = markAborted(message, endedAt)
  for (const part of parts.filter((part) => !message.parts.includes(part))) {
    yield* events.publish(Event.PartUpdated, { sessionID, part }, options)
  }
  if (info !== message.info) yield* events.publish(Event.MessageUpdated, { sessionID, info }, options)
  return { info, parts }
})

/**
 * The first words of a second attempt hide the first one, which had broken off. If this one breaks off too, and with less
 * text, the first one is shown again, as after any other end.
 */
function showLongerAttempt(parts: readonly Part[]) {
  const hasEffect = parts.some((part) =>
    part.type === "tool" ? part.state.status !== "pending" : part.type === "step-finish"
  )
  const lengthOf = (isHidden: boolean) =>
    parts.reduce((sum, part) => {
      const isCounted = part.type === "text" && (part.ignored ?? false) === isHidden
      return isCounted ? sum + part.text.trim().length : sum
    }, 0)
  if (hasEffect || lengthOf(true) <= lengthOf(false)) return parts
  return parts.map((part) =>
    part.type === "text" || part.type === "reasoning" ? { ...part, ignored: part.ignored !== true } : part
  )
}

/** The state of a tool call that never reported its result. */
export function abortedCallState(state: ToolState, now: number): ToolState {
  const start = "time" in state ? state.time.start : now
  return {
    status: "error",
    input: state.input,
    error: "Tool execution aborted",
    reason: "aborted",
    metadata: { ...("metadata" in state && state.metadata), interrupted: true },
    time: { start, end: Math.max(start, now) }
  }
}

const isOpenCall = (part: Part) => part.type === "tool" && ["pending", "running"].includes(part.state.status)

function endPart(part: Part, now: number): Part {
  if (part.type === "tool") return isOpenCall(part) ? { ...part, state: abortedCallState(part.state, now) } : part
  if (part.type !== "text" && part.type !== "reasoning") return part
  if (part.time === undefined || part.time.end !== undefined) return part
  return { ...part, time: { ...part.time, end: Math.max(part.time.start, now) } }
}
