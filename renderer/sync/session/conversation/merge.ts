// Merges a page of messages from the server into the loaded conversation. Pure functions.

import type { Message, Part, StoredMessage } from "#common/records/message.ts"
import { byId, findById } from "#renderer/sync/read/sorted.ts"
import * as wellFormed from "#renderer/sync/read/well-formed.ts"
import { lacksBytes } from "#renderer/sync/session/conversation/attachment.ts"
import { appendDelta, isOpenText } from "#renderer/sync/session/conversation/delta.ts"
import { SKIP_PARTS } from "#renderer/sync/session/data.ts"
import type { MessageEvent } from "#renderer/sync/session/events.ts"
import { messageKey } from "#renderer/sync/session/order.ts"

/** A message with its parts and their current texts. Parts can arrive before the message's `info`. */
export interface Entry {
  readonly info?: Message | undefined
  readonly parts: readonly Part[]
}

/** A prompt that is shown before the server has returned all of its parts. */
export interface Optimistic {
  readonly message: Message
  readonly pending: readonly Part[]
  readonly isConfirmed: boolean
}

/** The loaded part of the history, as `messageKey`s. It has no gaps and includes the newest message. */
export interface Range {
  /** Empty if the first message is loaded. */
  readonly from: string
  /** The cursor of the next older page. */
  readonly cursor: string | undefined
  /** Messages before this one are complete. Later ones may have missed events. */
  readonly settledBefore: string
}

interface Conversation {
  readonly entries: ReadonlyMap<string, Entry>
  readonly optimistic: ReadonlyMap<string, Optimistic>
  readonly range: Range | undefined
}

export interface Page {
  /** The newest messages, those before the range, or a message that is loaded again by its id. */
  readonly kind: "latest" | "older" | "single"
  readonly items: readonly StoredMessage[]
  /** The prompts of the answers in the page, if they are not in the page themselves. */
  readonly roots?: readonly StoredMessage[]
  readonly cursor?: string | undefined
}

/** `events` have arrived since the page was requested. They are already in `stored`, and possibly in the page. */
export function mergePage(stored: Conversation, events: readonly MessageEvent[], page: Page): Conversation {
  const fetched = new Map([...page.items, ...(page.roots ?? [])].map((item) => [item.info.id, toEntry(item)]))
  const current = applyEvents(fetched, events)
  const { range, replacesFrom, keepsOlder } = extendRange(stored.range, page)
  const isReplaced = (info: Message) => replacesFrom !== undefined && messageKey(info) >= replacesFrom

  const entries = new Map<string, Entry>()
  for (const [id, entry] of stored.entries) {
    if (entry.info ? keepsOlder && !isReplaced(entry.info) : replacesFrom !== "") entries.set(id, entry)
  }
  for (const [id, entry] of current) {
    const isNew = entry.info ? isReplaced(entry.info) : !entries.has(id)
    if (fetched.has(id) || isNew) entries.set(id, withStreamedText(entry, stored.entries.get(id)))
  }

  const optimistic = new Map<string, Optimistic>()
  for (const [id, sent] of stored.optimistic) {
    const known = current.get(id)
    const isConfirmed = sent.isConfirmed || known?.info !== undefined
    const info = entries.get(id)?.info ?? (isConfirmed ? undefined : sent.message)
    if (!info) continue
    const pending = sent.pending.filter((part) => !findById(known?.parts, part.id))
    const parts = (fetched.has(id) ? entries : stored.entries).get(id)?.parts ?? []
    entries.set(id, { info, parts: pending.reduce(withPart, parts) })
    if (!isConfirmed || pending.length > 0) optimistic.set(id, { ...sent, pending, isConfirmed })
  }
  const changedMessages = events.map((event) => entries.get(changedMessageID(event) ?? "")?.info)
  return { entries, optimistic, range: changedMessages.reduce(unsettle, range) }
}

/** An event can be older than the page, and then restores an old state of its message until the next events arrive. */
export function unsettle(range: Range | undefined, changed: Message | undefined) {
  const key = changed && messageKey(changed)
  return range && key && key < range.settledBefore ? { ...range, settledBefore: key } : range
}

export function changedMessageID({ type, properties }: MessageEvent) {
  if (type === "message.updated") return properties.info.id
  return type === "message.part.updated" ? properties.part.messageID : undefined
}

/** Returns the new range, and the key from which on the page replaces all messages. */
function extendRange(range: Range | undefined, { kind, items, cursor }: Page) {
  const keys = items.map((item) => messageKey(item.info)).sort()
  const from = cursor === undefined ? "" : keys[0]
  if (kind === "single" || from === undefined) return { range, keepsOlder: true }
  if (kind === "older") return { range: { settledBefore: "", ...range, from, cursor }, keepsOlder: true }

  const settledBefore = keys.at(-1) ?? ""
  // Older messages are only kept if the page connects to them. Otherwise, messages between them could be missing.
  const keepsOlder = range !== undefined && range.from < from && from <= range.settledBefore
  return {
    range: keepsOlder ? { ...range, settledBefore } : { from, cursor, settledBefore },
    replacesFrom: from,
    keepsOlder
  }
}

const toEntry = ({ info, parts }: StoredMessage): Entry => ({
  info: wellFormed.repairMessage(info),
  parts: parts.filter((part) => part.id && !SKIP_PARTS.has(part.type)).sort(byId)
})

function applyEvents(fetched: ReadonlyMap<string, Entry>, events: readonly MessageEvent[]) {
  const entries = new Map(fetched)
  const partsOf = (id: string) => entries.get(id)?.parts ?? []
  const setParts = (id: string, parts: readonly Part[]) => entries.set(id, { ...entries.get(id), parts })
  /** The parts that came from events. A delta without an offset can only be added to these. */
  const eventPartIDs = new Set<string>()

  for (const { type, properties } of events) {
    if (type === "message.updated") {
      entries.set(properties.info.id, {
        info: wellFormed.repairMessage(properties.info),
        parts: partsOf(properties.info.id)
      })
    } else if (type === "message.removed") {
      entries.delete(properties.messageID)
    } else if (type === "message.part.updated") {
      const { part } = properties
      eventPartIDs.add(part.id)
      const parts = partsOf(part.messageID)
      if (SKIP_PARTS.has(part.type)) continue
      const known = findById(parts, part.id)
      const isKnownFile = part.type === "file" && known?.type === "file" && lacksBytes(part)
      setParts(part.messageID, withPart(parts, isKnownFile ? { ...part, url: known.url } : part))
    } else if (type === "message.part.removed") {
      const { messageID, partID } = properties
      if (entries.has(messageID)) setParts(messageID, withoutPart(partsOf(messageID), partID))
    } else if (type === "message.part.delta" && properties.field === "text") {
      const { messageID, partID, offset } = properties
      const part = findById(partsOf(messageID), partID)
      if (!part || !isOpenText(part) || (offset === undefined && !eventPartIDs.has(partID))) continue
      const text = appendDelta(part.text, properties) ?? part.text
      setParts(messageID, withPart(partsOf(messageID), { ...part, text }))
    }
  }
  return entries
}

/** Keeps the shown text of a streaming part if it is longer, because the server stores texts with a delay. */
const withStreamedText = (entry: Entry, stored: Entry | undefined): Entry => ({
  ...entry,
  parts: entry.parts.map((part) => {
    const shown = findById(stored?.parts, part.id)
    const isBehind = shown && isOpenText(shown) && isOpenText(part) && shown.text.startsWith(part.text)
    return isBehind ? { ...part, text: shown.text } : part
  })
})

const withPart = (parts: readonly Part[], part: Part): readonly Part[] =>
  [...withoutPart(parts, part.id), part].sort(byId)

const withoutPart = (parts: readonly Part[], id: string) => parts.filter((part) => part.id !== id)
