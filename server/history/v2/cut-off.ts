// An answer as it is when nobody goes on with it.

import { type AssistantItem, type SessionMessage } from "#common/v2/message.ts"

/**
 * Returns a changed copy. An answer that already has a completion time keeps it, but its open
 * items are still ended with `now`.
 */
export const cutOff = (message: SessionMessage, now: number): SessionMessage => {
  if (message.type !== "assistant") return message
  const time = { ...message.time, completed: message.time.completed ?? now }
  return { ...message, time, content: message.content.map((item) => ended(item, now)) }
}

const ended = (item: AssistantItem, now: number): AssistantItem => {
  if (item.time.completed !== undefined) return item
  const time = { ...item.time, completed: now }
  if (item.type !== "tool") return { ...item, time }
  const { state } = item
  // A pending call has raw text as input and no output yet, so empty values stand in. Other states
  // hand on what they have.
  const { input, structured, content } = state.status === "pending" ? { input: {}, structured: {}, content: [] } : state
  const error = { type: "interrupted", message: "Tool execution aborted" }
  return { ...item, time, state: { status: "error", error, input, structured, content } }
}
