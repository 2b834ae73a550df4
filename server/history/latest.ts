// Finds what the agent loop acts on: the newest prompt, the newest answers, and the tasks that wait after them.

import { isInterjection } from "#common/phrases/interjection.ts"
import type {
  AssistantMessage,
  CompactionPart,
  Message,
  Part,
  StoredMessage,
  SubtaskPart,
  UserMessage
} from "#common/records/message.ts"

interface Latest {
  readonly user: UserMessage | undefined
  readonly assistant: AssistantMessage | undefined
  readonly finished: AssistantMessage | undefined
  readonly tasks: readonly (CompactionPart | SubtaskPart)[]
}

/** Accepts messages in any order, because a summary is placed before the recent messages that it doesn't cover. */
export function latest(messages: readonly StoredMessage[]): Latest {
  let user: UserMessage | undefined
  let assistant: AssistantMessage | undefined
  let finished: AssistantMessage | undefined
  for (const { info, parts } of messages) {
    if (info.role === "user") {
      if (isNewer(info, user) && !isInterjection(parts)) user = info
      continue
    }
    if (isNewer(info, assistant)) assistant = info
    if (info.finish !== undefined && isNewer(info, finished)) finished = info
  }
  const tasks = messages.filter(({ info }) => isNewer(info, finished)).flatMap(({ parts }) => parts.filter(isTask))
  return { user, assistant, finished, tasks }
}

/**
 * Compares times first, and identifiers only for equal times. Identifiers aren't reliably ordered: clients create them
 * with their own clocks, and their timestamp wraps around every two years.
 */
export const isNewer = (message: Message, other: Message | undefined) =>
  other === undefined ||
  message.time.created > other.time.created ||
  (message.time.created === other.time.created && message.id > other.id)

const isTask = (part: Part): part is CompactionPart | SubtaskPart =>
  part.type === "compaction" || part.type === "subtask"
