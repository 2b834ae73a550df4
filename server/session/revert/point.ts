// Where a conversation is cut when it is taken back.

import type { StoredMessage } from "#common/message.ts"
import type { RevertInput } from "#common/session.ts"

/**
 * The first message that goes, or with `partID` the message whose parts go from there on. An answer stands for its
 * question, and so does a part before which nothing was said or done.
 */
export function findPoint(messages: readonly StoredMessage[], { messageID, partID }: RevertInput) {
  const index = messages.findIndex(({ info, parts }) =>
    partID === undefined ? info.id === messageID && parts.length > 0 : parts.some(({ id }) => id === partID)
  )
  if (index < 0) return undefined
  const { info, parts } = messages[index]!
  const position = parts.findIndex(({ id }) => id === partID)
  if (partID !== undefined && parts.slice(0, position).some(({ type }) => type === "text" || type === "tool")) {
    return { messageID: info.id, partID }
  }
  const question = messages.slice(0, index + 1).findLast((message) => message.info.role === "user")
  return { messageID: (question?.info ?? info).id }
}

/** The message of the point and all after it. */
export function fromPoint(messages: readonly StoredMessage[], { messageID }: RevertInput) {
  const index = messages.findIndex(({ info }) => info.id === messageID)
  return index < 0 ? [] : messages.slice(index)
}
