// Writes what the model gets behind a summary, because a summary keeps neither the user's own words nor the task list.

import type { StoredMessage } from "#common/records/message.ts"
import type { Todo } from "#common/records/session.ts"
import { toSystemReminder } from "#server/config/prompt-text.ts"
import { shorten } from "#server/session/compaction/text.ts"

interface Past {
  /** The messages that the summary covers. */
  readonly messages: readonly StoredMessage[]
  readonly todos: readonly Todo[]
  /** How many characters all messages of the user may have together. */
  readonly length: number
  /** Whether the conversation had become too long. Otherwise the user has asked for the summary. */
  readonly isAutomatic: boolean
}

/** Returns the texts of the note. The user's words are a text of their own, as they don't come from the program. */
export function noteAfterSummary({ messages, todos, length, isAutomatic }: Past): readonly string[] {
  const words = newestWords(messages, length)
  const reason = isAutomatic
    ? "The conversation had become too long for you. The summary above takes its place. Go on with the work where it was interrupted."
    : "The user has had the conversation summarised."
  const list = todos.some(({ status }) => status === "pending" || status === "in_progress")
    ? `\n\nYour task list:\n${todos.map(({ status, content }) => `- [${status}] ${content}`).join("\n")}`
    : ""
  const heading = words.length > 0 ? "\n\nThe user's messages up to here follow word for word, the newest last." : ""
  return [toSystemReminder(reason + list + heading), ...(words.length > 0 ? [words.join("\n\n")] : [])]
}

/** Returns the newest messages that fit, oldest first. The newest of all is shortened if it alone is too long. */
function newestWords(messages: readonly StoredMessage[], length: number) {
  const words: string[] = []
  let left = length
  for (const { info, parts } of messages.toReversed()) {
    if (info.role !== "user") continue
    const text = parts
      .flatMap((part) => (part.type === "text" && !part.synthetic && !part.ignored ? [part.text.trim()] : []))
      .join("\n")
    if (text === "") continue
    if (words.length > 0 && text.length > left) break
    words.unshift(shorten(text, left))
    left -= text.length
  }
  return words
}
