// A turn is a user message with the assistant messages that answer it.

import type { AssistantMessage, Message, UserMessage } from "#common/records/message.ts"

export interface Turn {
  readonly user: UserMessage
  readonly answers: readonly AssistantMessage[]
}

/** Returns the turns in order, by the id of the user message. Answers without a loaded user message are left out. */
export function assembleTurns(messages: readonly Message[]): ReadonlyMap<string, Turn> {
  const users = new Map<string, UserMessage>()
  for (const message of messages) if (message.role === "user") users.set(message.id, message)

  const turns = new Map<string, { user: UserMessage; answers: AssistantMessage[] }>()
  for (const message of messages) {
    const user = message.role === "user" ? message : users.get(message.parentID)
    if (!user) continue
    const turn = turns.get(user.id) ?? { user, answers: [] }
    if (message.role === "assistant") turn.answers.push(message)
    turns.set(user.id, turn)
  }
  return turns
}

export function messagesBeforeRevert(messages: readonly Message[], revertMessageID: string | undefined) {
  if (!revertMessageID) return messages
  const index = messages.findIndex(({ id }) => id === revertMessageID)
  // The message of the revert point may not be loaded. Ids sort by time, so they can be compared.
  return index >= 0 ? messages.slice(0, index) : messages.filter(({ id }) => id < revertMessageID)
}

export function turnDurationMs({ user, answers }: Turn) {
  const end = Math.max(...answers.map(({ time }) => time.completed ?? -Infinity))
  return end >= user.time.created ? end - user.time.created : undefined
}
