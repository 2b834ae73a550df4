// When a turn is over.

import type { AssistantMessage, Part, StoredMessage, UserMessage } from "#common/message.ts"

/**
 * The answer that ended by itself and leaves nothing to do for the newest question, if there is one. A summary answers
 * only a user who asked for one; the turn that it interrupted goes on.
 */
export function finalAnswer(
  history: readonly StoredMessage[],
  user: UserMessage,
  assistant: AssistantMessage | undefined
) {
  if (assistant?.parentID !== user.id) return undefined
  const partsOf = (id: string) => history.findLast(({ info }) => info.id === id)?.parts ?? []
  if (assistant.structured !== undefined) return { info: assistant, parts: partsOf(assistant.id) }
  if (!isFinal(assistant.finish)) return undefined
  if (assistant.summary === true && partsOf(user.id).some((part) => part.type === "compaction" && part.auto)) {
    return undefined
  }
  const parts = partsOf(assistant.id)
  return parts.some(isOpenCall) ? undefined : { info: assistant, parts }
}

export const isFinal = (finish: string | undefined) =>
  finish !== undefined && finish !== "tool-calls" && finish !== "unknown"

/** Its result has not been told to the model yet, whatever reason the provider gave for its end. */
const isOpenCall = (part: Part) =>
  part.type === "tool" && part.metadata?.["providerExecuted"] !== true && !isOrphanedInterruptedTool(part)

/** A call that was cut off has no result that would be worth another step. */
export const isOrphanedInterruptedTool = (part: Part): part is Extract<Part, { readonly type: "tool" }> =>
  part.type === "tool" && part.state.status === "error" && part.state.metadata?.["interrupted"] === true
