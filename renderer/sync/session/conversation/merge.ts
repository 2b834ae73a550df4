// Lays what was read of a conversation over what the page holds. Pure: nothing that is handed in is changed.

import type { Message, Part, StoredMessage } from "#common/message.ts"
import { byId, findById } from "#renderer/sync/read/sorted.ts"
import * as wellFormed from "#renderer/sync/read/well-formed.ts"
import { lacksBytes } from "#renderer/sync/session/conversation/attachment.ts"
import { appendDelta, isOpenText } from "#renderer/sync/session/conversation/delta.ts"
import { SKIP_PARTS } from "#renderer/sync/session/data.ts"
import type { MessageEvent } from "#renderer/sync/session/events.ts"
import { messageKey } from "#renderer/sync/session/order.ts"

/** A message with its parts, each with its text so far. Parts can arrive before their message's `info`. */
export interface Entry {
  readonly info?: Message | undefined
  readonly parts: readonly Part[]
}

/** A prompt that is shown although the server has not yet echoed all of it. */
export interface Optimistic {
  readonly message: Message
  readonly pending: readonly Part[]
  readonly isConfirmed: boolean
}

/** The stretch of the history that is held without a gap, in `messageKey`s. It reaches to the live end. */
export interface Range {
  /** Empty when it begins with the first message. */
  readonly from: string
  /** Of the next older page. */
  readonly cursor: string | undefined
  /** Messages before this one are final. From here on, a gap in the events may have left them unfinished. */
  readonly settledBefore: string
}

interface Conversation {
  readonly entries: ReadonlyMap<string, Entry>
  readonly optimistic: ReadonlyMap<string, Optimistic>
  readonly range: Range | undefined
}

export interface Page {
  /** The newest messages, those before the range, or some that are read again by their ids. */
  readonly kind: "latest" | "older" | "single"
  readonly items: readonly StoredMessage[]
  /** The user messages outside the page that its answers belong to. */
  readonly roots?: readonly StoredMessage[]
  readonly cursor?: string | undefined
}

/** `events` are those that arrived since the page was asked for; `held` has seen them, the page may have. */
export function mergePage(held: Conversation, events: readonly MessageEvent[], page: Page): Conversation {
  const fetched = new Map([...page.items, ...(page.roots ?? [])].map((item) => [item.info.id, toEntry(item)]))
  const current = replay(fetched, events)
  const { range, replacesFrom, keepsOlder } = place(held.range, page)
  const isReplaced = (info: Message) => replacesFrom !== undefined && messageKey(info) >= replacesFrom

  const entries = new Map<string, Entry>()
  for (const [id, entry] of held.entries) {
    if (entry.info ? keepsOlder && !isReplaced(entry.info) : replacesFrom !== "") entries.set(id, entry)
  }
  for (const [id, entry] of current) {
    const isNews = entry.info ? isReplaced(entry.info) : !entries.has(id)
    if (fetched.has(id) || isNews) entries.set(id, withStreamedText(entry, held.entries.get(id)))
  }

  const optimistic = new Map<string, Optimistic>()
  for (const [id, sent] of held.optimistic) {
    const known = current.get(id)
    const isConfirmed = sent.isConfirmed || known?.info !== undefined
    const info = entries.get(id)?.info ?? (isConfirmed ? undefined : sent.message)
    if (!info) continue
    const pending = sent.pending.filter((part) => !findById(known?.parts, part.id))
    const parts = (fetched.has(id) ? entries : held.entries).get(id)?.parts ?? []
    entries.set(id, { info, parts: pending.reduce(withPart, parts) })
    if (!isConfirmed || pending.length > 0) optimistic.set(id, { ...sent, pending, isConfirmed })
  }
  const changed = events.map((event) => entries.get(changedMessageID(event) ?? "")?.info)
  return { entries, optimistic, range: changed.reduce(unsettle, range) }
}

/** An event can be older than a page, and then sets its message back until the following ones have arrived. */
export function unsettle(range: Range | undefined, changed: Message | undefined) {
  const key = changed && messageKey(changed)
  return range && key && key < range.settledBefore ? { ...range, settledBefore: key } : range
}

export function changedMessageID({ type, properties }: MessageEvent) {
  if (type === "message.updated") return properties.info.id
  return type === "message.part.updated" ? properties.part.messageID : undefined
}

/** The range after a page, and from which key on the page is the whole truth. */
function place(range: Range | undefined, { kind, items, cursor }: Page) {
  const keys = items.map((item) => messageKey(item.info)).sort()
  const from = cursor === undefined ? "" : keys[0]
  if (kind === "single" || from === undefined) return { range, keepsOlder: true }
  if (kind === "older") return { range: { settledBefore: "", ...range, from, cursor }, keepsOlder: true }

  const settledBefore = keys.at(-1) ?? ""
  // Older messages that the page doesn't reach would stand above it with an unseen gap between.
  const keepsOlder = range !== undefined && range.from < from && from <= range.settledBefore
  return {
    range: keepsOlder ? { ...range, settledBefore } : { from, cursor, settledBefore },
    replacesFrom: from,
    keepsOlder
  }
}

const toEntry = ({ info, parts }: StoredMessage): Entry => ({
  info: wellFormed.message(info),
  parts: parts.filter((part) => part.id && !SKIP_PARTS.has(part.type)).sort(byId)
})

function replay(fetched: ReadonlyMap<string, Entry>, events: readonly MessageEvent[]) {
  const entries = new Map(fetched)
  const partsOf = (id: string) => entries.get(id)?.parts ?? []
  const setParts = (id: string, parts: readonly Part[]) => entries.set(id, { ...entries.get(id), parts })
  /** A delta without an offset fits only a text that came by the same stream. */
  const announced = new Set<string>()

  for (const { type, properties } of events) {
    if (type === "message.updated") {
      entries.set(properties.info.id, { info: wellFormed.message(properties.info), parts: partsOf(properties.info.id) })
    } else if (type === "message.removed") {
      entries.delete(properties.messageID)
    } else if (type === "message.part.updated") {
      const { part } = properties
      announced.add(part.id)
      const parts = partsOf(part.messageID)
      if (SKIP_PARTS.has(part.type) || (lacksBytes(part) && findById(parts, part.id))) continue
      setParts(part.messageID, withPart(parts, part))
    } else if (type === "message.part.removed") {
      const { messageID, partID } = properties
      if (entries.has(messageID)) setParts(messageID, withoutPart(partsOf(messageID), partID))
    } else if (type === "message.part.delta" && properties.field === "text") {
      const { messageID, partID, offset } = properties
      const part = findById(partsOf(messageID), partID)
      if (!part || !isOpenText(part) || (offset === undefined && !announced.has(partID))) continue
      const text = appendDelta(part.text, properties) ?? part.text
      setParts(messageID, withPart(partsOf(messageID), { ...part, text }))
    }
  }
  return entries
}

/** The stored copy of a text that still streams may lag behind what is already shown. */
const withStreamedText = (entry: Entry, held: Entry | undefined): Entry => ({
  ...entry,
  parts: entry.parts.map((part) => {
    const shown = findById(held?.parts, part.id)
    const lags = shown && isOpenText(shown) && isOpenText(part) && shown.text.startsWith(part.text)
    return lags ? { ...part, text: shown.text } : part
  })
})

const withPart = (parts: readonly Part[], part: Part): readonly Part[] =>
  [...withoutPart(parts, part.id), part].sort(byId)

const withoutPart = (parts: readonly Part[], id: string) => parts.filter((part) => part.id !== id)
