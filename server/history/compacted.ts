// Where the part of a conversation begins that a model still has to read, and in which order it reads it.

import type { AssistantMessage, Message, Part, StoredMessage } from "#common/message.ts"

/** An answer that stands for everything before the message that asked for it. */
export const isSummary = (info: Message): info is AssistantMessage =>
  info.role === "assistant" && info.summary === true && info.finish !== undefined && info.error === undefined

/** How many messages of a conversation that runs newest first are still needed; nothing when no summary ends it yet. */
export function countNeeded(newestFirst: readonly StoredMessage[]): number | undefined {
  const summarised = new Set<string>()
  let oldest: string | undefined
  for (const [index, { info, parts }] of newestFirst.entries()) {
    if (isSummary(info)) summarised.add(info.parentID)
    const request = oldest === undefined && summarised.has(info.id) ? requestIn(parts) : undefined
    if (request !== undefined) oldest = request.tail_start_id ?? info.id
    if (info.id === oldest) return index + 1
  }
  return undefined
}

/** Puts the newest summary before the messages that were left as they were. */
export function summaryFirst(messages: readonly StoredMessage[]): readonly StoredMessage[] {
  const request = messages.findLast(({ parts }) => requestIn(parts)?.tail_start_id !== undefined)
  const tail = messages.find(({ info }) => request && info.id === requestIn(request.parts)?.tail_start_id)
  const summary = messages.findLast(
    ({ info }) => info.role === "assistant" && info.summary === true && info.parentID === request?.info.id
  )
  if (request === undefined || tail === undefined || summary === undefined) return messages
  const [from, at] = [messages.indexOf(tail), messages.indexOf(request)] as const
  if (from >= at || messages.indexOf(summary) < at) return messages
  // A summary that failed speaks for nothing, so all that was before it stays.
  const kept = isSummary(summary.info) ? messages.slice(from, at) : summaryFirst(messages.slice(0, at))
  // Questions may have come before a second attempt at the summary: they are newer than what was kept.
  return [request, summary, ...kept, ...messages.slice(at + 1).filter((message) => message !== summary)]
}

const requestIn = (parts: readonly Part[]) => parts.find((part) => part.type === "compaction")
