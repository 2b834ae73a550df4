// Asks the cloud's agent a question, which may be about knowledge bases.

import { isRecord, parseJson } from "#common/json.ts"
import { messageText } from "#common/native/message-text.ts"
import { firstText } from "#desktop/cloud/answer.ts"
import type { CallOptions } from "#desktop/cloud/capability/call.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { serverEvents } from "#desktop/cloud/request/events.ts"
import { discardBody } from "#desktop/cloud/request/stream.ts"
import { createConversation } from "#desktop/cloud/scholar/conversation.ts"
import { EVENT_STREAM_HEADERS, postWithSession } from "#desktop/cloud/scholar/post.ts"
import { currentSession } from "#desktop/cloud/session/saved.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

interface Question {
  prompt: string
  /** The id that an earlier call of `question` has returned. */
  conversationID?: string | undefined
  /** The knowledge bases to search. */
  collections?: readonly string[] | undefined
}

export interface QuestionEvent {
  type: "content" | "reasoning" | "progress"
  /** The text that was added. */
  value: string
}

const TIMEOUT_MS = 600_000
const EVENT_TYPES = new Map<string, QuestionEvent["type"]>([
  ["content", "content"],
  ["final", "content"],
  ["message", "content"],
  ["step", "reasoning"],
  ["reasoning", "reasoning"],
  ["tool_call", "progress"],
  ["tool_result", "progress"],
  ["info", "progress"]
])

/** Reports the answer while it arrives, and returns the conversation's id at the end. */
export async function question(
  cloud: Cloud,
  { prompt, conversationID, collections = [] }: Question,
  report: (event: QuestionEvent) => void,
  { signal, userID }: CallOptions = {}
) {
  const session = await currentSession(cloud, signal)
  if (userID !== undefined && userID !== session.userID)
    throw new QuorvelError("account-changed", "账号已切换，问题未提交")
  const conversation_id = conversationID ?? (await createConversation(cloud, session, prompt, { signal }))
  const payload = {
    query: prompt,
    conversation_id,
    user_id: session.userID,
    journal: [],
    knowledge_base_ids: collections
  }
  const call = { payload, headers: EVENT_STREAM_HEADERS, signal, timeoutMs: TIMEOUT_MS }
  const response = await postWithSession(cloud, session, `${cloud.backend}/agent/react`, call)
  const { ok, status, body } = response
  if (!ok || !body) {
    discardBody(response)
    throw status === 401
      ? new QuorvelError("login", messageText("cloud.signInEnded"), { status })
      : new QuorvelError("service", `Quorvel问答失败（HTTP ${status}）`, { status })
  }
  for await (const { name, data } of serverEvents(body, { signal })) {
    // Otherwise, an error in the middle of the stream would look like a short answer.
    if (name === "error") throw new QuorvelError("service", eventText(data) || "Quorvel问答失败")
    const type = EVENT_TYPES.get(name)
    const value = eventText(data)
    if (type && value) report({ type, value })
  }
  return conversation_id
}

/** Returns the text of an event. Its data may be plain text, a JSON string, or a record that contains the text. */
export function eventText(data: string) {
  if (data.trim() === "[DONE]") return ""
  const value = parseEventData(data)
  if (!isRecord(value)) return String(value)
  const { content, text, message, delta } = value
  return firstText(content, text, message, delta)
}

export function parseEventData(data: string) {
  const value = parseJson(data)
  return typeof value === "string" || isRecord(value) ? value : data
}
