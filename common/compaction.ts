// Finds the messages that a model still needs after the conversation was summarised, and puts them in reading order.

import type { AssistantMessage, Message, Part, StoredMessage } from "#common/records/message.ts"

/** Whether the message is a completed summary. It replaces everything before the message that asked for it. */
export const isSummary = (info: Message): info is AssistantMessage =>
  info.role === "assistant" && info.summary === true && info.finish !== undefined && info.error === undefined

/**
 * Whether the message is the program's own request for a summary. The user's turn goes on below it. The second runtime
 * adds such a request to the prompt itself, which is still the user's.
 */
export const isAutomaticRequest = (parts: readonly Part[]) =>
  compactionPartOf(parts)?.auto === true && !parts.some((part) => part.type === "text" && part.synthetic !== true)

/** Returns how many of the newest messages the model needs, or undefined if it needs older ones than the list has. */
export function countNeededMessages(newestFirst: readonly StoredMessage[]): number | undefined {
  const summarised = new Set<string>()
  let oldest: string | undefined
  for (const [index, { info, parts }] of newestFirst.entries()) {
    if (isSummary(info)) summarised.add(info.parentID)
    const request = oldest === undefined && summarised.has(info.id) ? compactionPartOf(parts) : undefined
    if (request !== undefined) oldest = request.tail_start_id ?? info.id
    if (info.id === oldest) return index + 1
  }
  return undefined
}

/** Moves the newest summary in front of the recent messages that it doesn't cover. */
export function moveSummaryFirst(messages: readonly StoredMessage[]): readonly StoredMessage[] {
  const request = messages.findLast(({ parts }) => compactionPartOf(parts)?.tail_start_id !== undefined)
  const tail = messages.find(({ info }) => request && info.id === compactionPartOf(request.parts)?.tail_start_id)
  const summary = messages.findLast(
    ({ info }) => info.role === "assistant" && info.summary === true && info.parentID === request?.info.id
  )
  if (request === undefined || tail === undefined || summary === undefined) return messages
  const tailIndex = messages.indexOf(tail)
  const requestIndex = messages.indexOf(request)
  if (tailIndex >= requestIndex || messages.indexOf(summary) < requestIndex) return messages
  // A failed summary replaces nothing, so everything before it stays.
  const kept = isSummary(summary.info)
    ? messages.slice(tailIndex, requestIndex)
    : moveSummaryFirst(messages.slice(0, requestIndex))
  // The user may have written more before a second attempt at the summary succeeded. Those messages are newer than the
  // kept ones.
  return [request, summary, ...kept, ...messages.slice(requestIndex + 1).filter((message) => message !== summary)]
}

const compactionPartOf = (parts: readonly Part[]) => parts.find((part) => part.type === "compaction")
