// Keeps the loaded conversations of a second-generation server in its own format. The session store gets them converted
// to messages and parts, as pages and as changes.

import { batch } from "solid-js"
import type { StoredMessage } from "#common/records/message.ts"
import type { WireItem, WireMessage } from "#common/records/v2/wire.ts"
import { createJournal } from "#renderer/sync/read/journal.ts"
import type { MessagePage } from "#renderer/sync/read/reader.ts"
import { normalizeSessionMessages } from "#renderer/sync/read/v2/projection.ts"
import { reduce, type Reduction } from "#renderer/sync/read/v2/reduce.ts"
import type { SecondClient } from "#renderer/sync/server/api/second-client.ts"
import type { ConversationEvent } from "#renderer/sync/server/event/conversation.ts"
import type { ServerEventV2 } from "#renderer/sync/server/event/event.ts"
import type { MessageEvent } from "#renderer/sync/session/events.ts"
import { compareMessages } from "#renderer/sync/session/order.ts"
import type { ServerSession } from "#renderer/sync/session/session-store.ts"

/**
 * The code here replaces these lists with new arrays and doesn't change them in place, so a list
 * that was read earlier stays intact.
 */
type Messages = readonly WireMessage[]

/**
 * Pages enter through `messages` and events through `follow`. Both update `loadedMessages` before
 * the result is converted for the store. Events change nothing for a session until `messages` has
 * stored a list for it, and again after `forget`.
 */
export function createConversations(
  api: Pick<SecondClient["session"], "message" | "messages">,
  store: () => ServerSession
) {
  /** The messages of each session, from the oldest loaded one to the newest. */
  const loadedMessages = new Map<string, Messages>()
  const journal = createJournal<ConversationEvent>()
  // Ids of messages that are being read by `hydrateV2Message`, so that a burst of events causes
  // one request per message.
  const loadingIDs = new Set<string>()

  const messages = (sessionID: string, limit: number, before?: string): Promise<MessagePage> =>
    journal.recordDuring(
      ({ data }) => data.sessionID === sessionID,
      async (events) => {
        const { items, cursor } = await readTurns(sessionID, limit, before)
        // Read after the request, so that it includes what `follow` has changed in the meantime.
        const known = loadedMessages.get(sessionID) ?? []
        // For an older page, the known version of a message wins, because events may have advanced
        // it. Known [c, d] and items [b, c] give [b, c, d].
        const list = before === undefined ? mergeNewestPage(known, items, events) : [...exclude(items, known), ...known]
        loadedMessages.set(sessionID, list)
        const start = list.findIndex(({ id }) => id === items[0]?.id)
        // A read of the newest page also returns messages that only events have added after it.
        // For an older page, just its own items are returned.
        const requested = before === undefined && start >= 0 ? list.slice(start) : items
        // Converts with the whole list as context, since the agent, the model and the prompt of a
        // message can come from items before the page.
        const page = convertMessages(sessionID, list, requested)
        dropStaleParts(page)
        return { items: page, cursor }
      }
    )

  /** Loads further pages until the first message is a prompt, because answers belong to the prompt before them. */
  async function readTurns(sessionID: string, limit: number, before?: string) {
    // `limit` applies to each request, so the result can hold more items than that.
    let items: Messages = []
    let cursor = before
    do {
      const order = cursor === undefined ? ({ order: "desc" } as const) : { cursor }
      const page = (await api.messages({ sessionID, limit, ...order })).data
      // Pages arrive with the newest item first, while the lists here begin with the oldest.
      items = [...page.data.toReversed(), ...items]
      cursor = page.data.length > 0 ? page.cursor.next : undefined
    } while (cursor !== undefined && !beginsWithTurn(items))
    return { items, cursor }
  }

  // Leaves `loadedMessages` as it is. The message is placed in a copy of the list, because an
  // answer is only converted after its prompt.
  async function message(sessionID: string, messageID: string) {
    const list = withMessage(
      loadedMessages.get(sessionID) ?? [],
      (await api.message({ sessionID, messageID })).data.data
    )
    // The conversion also returns the prompt of the turn, so the message has to be picked by its
    // id.
    const found = normalizeSessionMessages(sessionID, list, new Set([messageID])).find(
      ({ info }) => info.id === messageID
    )
    if (!found) throw new Error(`Message not found: ${messageID}`)
    return found
  }

  function follow(event: ServerEventV2) {
    if (!isOfConversation(event)) return
    // Comes before the check for a loaded list, because a first request may be running that needs
    // this event.
    journal.record(event)
    const list = loadedMessages.get(event.data.sessionID)
    const reduction = list && reduce(list, event)
    if (!reduction) return
    projectV2(reduction)
    if (reduction.missing !== undefined) void hydrateV2Message(reduction.sessionID, reduction.missing)
  }

  function projectV2({ sessionID, messages: list, changedIDs }: Reduction) {
    // Stored even if no id has changed, so that the next event starts from this list.
    loadedMessages.set(sessionID, list)
    if (changedIDs.length === 0) return
    const currentIDs = new Set(list.map(({ id }) => id))
    const projected = normalizeSessionMessages(sessionID, list, new Set(changedIDs))
    // Views update once after all changes, and don't render the steps between them.
    batch(() => {
      // A changed id that is no longer in the list stands for a removed message.
      for (const id of changedIDs.filter((id) => !currentIDs.has(id))) {
        // A shell item is shown as two messages. The type of a removed item is no longer known
        // here, so both possible ids are removed.
        for (const messageID of [id, `${id}:assistant`]) applyToStore("message.removed", { sessionID, messageID })
      }
      for (const { info } of projected) applyToStore("message.updated", { sessionID, info })
      for (const part of projected.flatMap(({ parts }) => parts))
        applyToStore("message.part.updated", { sessionID, part })
      dropStaleParts(projected)
    })
  }

  /** Removes the parts that the page has created for its own prompt. The server's parts have other ids. */
  function dropStaleParts(projected: readonly StoredMessage[]) {
    for (const { info, parts } of projected) {
      const { id: messageID, sessionID } = info
      // Each message must come with its full parts, since whatever is absent here gets removed.
      const current = new Set(parts.map(({ id }) => id))
      const stale = (store().data.part[messageID] ?? []).filter(({ id }) => !current.has(id))
      for (const { id: partID } of stale) applyToStore("message.part.removed", { sessionID, messageID, partID })
    }
  }

  const applyToStore = <Type extends MessageEvent["type"]>(
    type: Type,
    properties: Extract<MessageEvent, { type: Type }>["properties"]
  ) => store().apply({ id: "", type, properties } as MessageEvent)

  async function hydrateV2Message(sessionID: string, messageID: string) {
    if (loadingIDs.has(messageID)) return
    loadingIDs.add(messageID)
    try {
      await journal.recordDuring(
        ({ data }) => data.sessionID === sessionID,
        async (events) => {
          const found = (await api.message({ sessionID, messageID })).data.data
          // Read again after the request. If the session was forgotten meanwhile, the result is
          // dropped.
          const list = loadedMessages.get(sessionID)
          if (list)
            projectV2({
              sessionID,
              messages: withMessage(list, applyEvents([found], events)[0] ?? found),
              changedIDs: [messageID]
            })
        }
      )
    } catch (failure) {
      // A failure is only logged, and the id is released below, so a later event can try again.
      console.warn("Failed to read a message that the page lacks", messageID, failure)
    } finally {
      loadingIDs.delete(messageID)
    }
  }

  return { messages, message, follow, forget: (sessionID: string) => void loadedMessages.delete(sessionID) }
}

const isOfConversation = (event: ServerEventV2): event is Extract<ServerEventV2, ConversationEvent> =>
  event.type.startsWith("session.")

function convertMessages(sessionID: string, list: Messages, requested: Messages) {
  return normalizeSessionMessages(sessionID, list, new Set(requested.map(({ id }) => id)))
}

function exclude(items: Messages, known: Messages) {
  const ids = new Set(known.map(({ id }) => id))
  return items.filter(({ id }) => !ids.has(id))
}

const withMessage = (list: Messages, message: WireMessage) =>
  [...list.filter(({ id }) => id !== message.id), message].sort(compareMessages)

/**
 * The first item of these four types decides, and others such as notes are skipped. [assistant,
 * user] needs a further page, [shell, assistant] doesn't. A list with none of the four counts as
 * complete.
 */
const beginsWithTurn = (items: Messages) =>
  !/^(assistant|compaction)$/.test(
    items.find(({ type }) => /^(user|shell|assistant|compaction)$/.test(type))?.type ?? ""
  )

/** Applies the events that have arrived since the request. */
const applyEvents = (read: Messages, events: readonly ConversationEvent[]) =>
  events.reduce<Messages>((list, event) => reduce(list, event)?.messages ?? list, read)

/** Replaces the newest messages, keeps the older ones, and applies the events that have arrived since the request. */
function mergeNewestPage(known: Messages, items: Messages, events: readonly ConversationEvent[]) {
  // Finds where the page overlaps the known list. Known [a, b, c] and items [b, c, d] give [a, b,
  // c, d]. Without an overlap the index is -1 and the older messages are dropped, because messages
  // between them and the page could be absent.
  const start = known.findIndex(({ id }) => id === items[0]?.id)
  const read = [...known.slice(0, Math.max(start, 0)), ...items]
  const current = applyEvents(read, events)
  const before = new Map(known.map((message) => [message.id, message]))
  return current.map((message) => withStreamedText(message, before.get(message.id)))
}

/** Keeps a longer text that came from events, because some servers only store a text after it has ended. */
function withStreamedText(message: WireMessage, known: WireMessage | undefined): WireMessage {
  // Once an answer has completed, the server's text is final.
  if (message.type !== "assistant" || known?.type !== "assistant" || message.time.completed !== undefined)
    return message
  // Content items have no common id here, so they are matched by position.
  return { ...message, content: message.content.map((item, index) => keepLongerText(item, known.content[index])) }
}

function keepLongerText(item: WireItem, known: WireItem | undefined): WireItem {
  if (item.type === "tool" || item.type !== known?.type || item.time?.completed !== undefined) return item
  // A known text of five characters replaces a read one of none, while a longer read text stays.
  return known.text.length > item.text.length ? { ...item, text: known.text } : item
}
