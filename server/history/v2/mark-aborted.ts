// Marks everything unfinished in an answer as interrupted, for answers that won't continue.

import type { AssistantItem, AssistantMessage, SessionMessage } from "#common/records/v2/message.ts"

/**
 * Messages of other types come back as the same object.
 */
export const markAborted = (message: SessionMessage, now: number): SessionMessage =>
  message.type === "assistant" ? markAnswerAborted(message, now) : message

export function markAnswerAborted(answer: AssistantMessage, now: number): AssistantMessage {
  // An end that is already set stays: with completed 40 and `now` 90 the answer keeps 40.
  const time = { ...answer.time, completed: answer.time.completed ?? now }
  return { ...answer, time, content: answer.content.map((item) => endItem(item, now)) }
}

function endItem(item: AssistantItem, now: number): AssistantItem {
  // A finished item keeps its own result, so a call that failed by itself isn't relabelled as
  // interrupted.
  if (item.time.completed !== undefined) return item
  const time = { ...item.time, completed: now }
  if (item.type !== "tool") return { ...item, time }
  const { state } = item
  // A pending call has nothing to carry over and gets empty values; any other state passes on its
  // input and output so far.
  const { input, structured, content } = state.status === "pending" ? { input: {}, structured: {}, content: [] } : state
  const error = { type: "interrupted", message: "Tool execution aborted" }
  return { ...item, time, state: { status: "error", error, input, structured, content } }
}
