// Writes the messages and parts of a session to the store. No other code does that.

import { unwrap } from "solid-js/store"
import type { Message, Part } from "#common/records/message.ts"
import { overwrite, snapshot } from "#renderer/kit/state.ts"
import { binarySearch, byId, findById, removeById, setList, upsert } from "#renderer/sync/read/sorted.ts"
import * as wellFormed from "#renderer/sync/read/well-formed.ts"
import type { ServerEventOf } from "#renderer/sync/server/event/event.ts"
import { lacksPicture, releaseShortUrls, withShortUrl } from "#renderer/sync/session/conversation/attachment.ts"
import { appendDelta, isOpenText } from "#renderer/sync/session/conversation/delta.ts"
import {
  changedMessageID,
  type Entry,
  mergePage,
  type Optimistic,
  type Page,
  type Range,
  unsettle
} from "#renderer/sync/session/conversation/merge.ts"
import { readPartText, type SessionData, SKIP_PARTS } from "#renderer/sync/session/data.ts"
import type { MessageEvent } from "#renderer/sync/session/events.ts"
import { compareMessages, messageKey } from "#renderer/sync/session/order.ts"
import type { SessionServices } from "#renderer/sync/session/services.ts"

/**
 * The closure keeps its own state beside the store: idsWithParts and messagesByID mirror the
 * session's lists, optimistic holds sent prompts that the server has not fully echoed, and range
 * describes what is loaded. Change the lists through putMessage, setParts and the functions around
 * them, otherwise the mirrors no longer match the store.
 */
export function createTranscript(
  sessionID: string,
  services: Pick<SessionServices, "data" | "update">,
  onMissingContent: (messageID: string) => void
) {
  // Reads through this plain object are not tracked. During an update it also shows what the draft
  // has just changed, which dropPart and applyPage rely on.
  const unwrapped = unwrap(services.data)
  /** The ids of all messages that have parts in the store, even if the message itself has not arrived yet. */
  const idsWithParts = new Set<string>()
  let optimistic = new Map<string, Optimistic>()
  let range: Range | undefined
  /** The message objects of the store, by id. */
  let messagesByID = new Map<string, Message>()

  const update = (change: (draft: SessionData) => void) =>
    services.update((draft) => {
      change(draft)
      // The lists are changed in place, so readers notice a change by this number. A session
      // without a number counts from 0, and its first change stores 1.
      draft.revision[sessionID] = (unwrapped.revision[sessionID] ?? 0) + 1
    })

  // The search uses the key of the given object, so the object must still have the time under
  // which it was sorted into the list.
  const indexOfMessage = (info: Message) =>
    binarySearch(unwrapped.message[sessionID] ?? [], messageKey(info), messageKey)

  function apply(event: MessageEvent) {
    const { type, properties } = event
    // Before the first page is loaded, events are ignored here, because the page is merged with those in the journal.
    if (!unwrapped.message[sessionID]) return
    // Deltas bypass update, so the revision stays the same and a streamed text doesn't rerun the
    // readers of the whole conversation.
    if (type === "message.part.delta") return applyDelta(properties)
    update((draft) => {
      if (type === "message.updated") {
        putMessage(draft, wellFormed.repairMessage(properties.info))
        confirm(properties.info.id)
      } else if (type === "message.removed") {
        dropMessage(draft, properties.messageID)
      } else if (type === "message.part.updated") {
        if (!SKIP_PARTS.has(properties.part.type)) putPart(draft, properties.part)
        // Also runs for the skipped types. The part has come back from the server, so it no longer
        // counts as pending.
        confirmPart(properties.part.messageID, properties.part.id)
      } else if (type === "message.part.removed") {
        dropPart(draft, properties.messageID, properties.partID)
        confirmPart(properties.messageID, properties.partID)
      }
    })
    // Runs after the update, when messagesByID already contains an added message and no longer
    // contains a removed one.
    range = unsettle(range, messagesByID.get(changedMessageID(event) ?? ""))
  }

  function applyDelta(delta: ServerEventOf<"message.part.delta">["properties"]) {
    const part = findById(unwrapped.part[delta.messageID], delta.partID)
    // An unknown part passes this check on purpose: its text is then undefined, which requests the
    // content of the message below.
    if (delta.field !== "text" || (part && !isOpenText(part))) return
    const text = part && appendDelta(readPartText(unwrapped.part_text_accum_delta, part), delta)
    if (text === undefined) onMissingContent(delta.messageID)
    else services.update((draft) => (draft.part_text_accum_delta[delta.partID] = text))
  }

  function putMessage(draft: SessionData, info: Message) {
    draft.message[sessionID] ??= []
    const list = draft.message[sessionID]
    const known = messagesByID.get(info.id)
    // Ignores changes of old messages that are not loaded. They would be shown without their parts.
    if (!known && messageKey(info) < (range?.from ?? "")) return
    // The server replaces the time of a prompt, which can change its position.
    const hasMoved = known?.time.created !== info.time.created
    // Has to happen before overwrite, which changes the time of this same object. The search would
    // then look for the new key while the object is still at its old place. With times 1, 2, 3 and
    // a change from 1 to 5, index 0 is removed here, and the message is inserted at index 2 below.
    if (known && hasMoved) list.splice(indexOfMessage(known), 1)
    if (known) overwrite(known, snapshot(info))
    const record = known ?? snapshot(info)
    // A new message has no known time, so hasMoved is true for it too, and this line also does the
    // first insertion.
    if (hasMoved) list.splice(indexOfMessage(record), 0, record)
    messagesByID.set(record.id, record)
  }

  function dropMessage(draft: SessionData, messageID: string) {
    const known = messagesByID.get(messageID)
    if (known) draft.message[sessionID]?.splice(indexOfMessage(known), 1)
    messagesByID.delete(messageID)
    // An empty list also clears the streamed texts of the message and its entry in idsWithParts.
    setParts(draft, messageID, [])
    optimistic.delete(messageID)
  }

  function putPart(draft: SessionData, part: Part) {
    const parts = draft.part[part.messageID]
    // The first part of a message goes through setParts, which creates the list and registers the
    // id. Later parts are put into the existing list.
    if (!parts) setParts(draft, part.messageID, [part])
    else for (const whole of completeParts(part.messageID, [part])) upsert(parts, whole)
    // The whole part replaces the streamed text. If the text stayed, readPartText would still
    // prefer it to the text of the new part.
    delete draft.part_text_accum_delta[part.id]
  }

  function dropPart(draft: SessionData, messageID: string, partID: string) {
    removeById(draft.part[messageID], partID)
    delete draft.part_text_accum_delta[partID]
    // The length already reflects the removal above. When the last part is gone, setParts deletes
    // the empty list and the id in idsWithParts.
    if (unwrapped.part[messageID]?.length === 0) setParts(draft, messageID, [])
  }

  /** Leaves out pictures whose content is missing, and reloads their message. */
  function completeParts(messageID: string, parts: readonly Part[]) {
    const known = parts.map(withShortUrl)
    if (known.some(lacksPicture)) onMissingContent(messageID)
    return known.filter((part) => !lacksPicture(part))
  }

  function setParts(draft: SessionData, messageID: string, newParts: readonly Part[]) {
    // Uses the old list, so it has to run before that list is replaced. A text left behind would
    // hide the new text of a part with the same id.
    for (const { id } of unwrapped.part[messageID] ?? []) delete draft.part_text_accum_delta[id]
    const parts = completeParts(messageID, newParts)
    // Can be empty even if parts were passed, because completeParts leaves out those without their
    // picture.
    if (parts.length > 0) {
      setList(draft.part, messageID, snapshot(parts))
      idsWithParts.add(messageID)
    } else {
      delete draft.part[messageID]
      idsWithParts.delete(messageID)
    }
  }

  // Stores the changed entry, or deletes it once nothing is awaited. A prompt with two parts needs
  // its confirmation and both part events, in whatever order: pending shrinks from 2 to 1 to 0,
  // and the last of the three steps deletes the entry.
  function updateOptimistic(messageID: string, change: (sent: Optimistic) => Optimistic) {
    const sent = optimistic.get(messageID)
    if (!sent) return
    const next = change(sent)
    if (next.isConfirmed && next.pending.length === 0) optimistic.delete(messageID)
    else optimistic.set(messageID, next)
  }

  const confirmPart = (messageID: string, partID: string) =>
    updateOptimistic(messageID, (sent) => ({ ...sent, pending: sent.pending.filter(({ id }) => id !== partID) }))

  function addOptimistic(prompt: Message, parts: readonly Part[]) {
    // Otherwise, if this computer's clock is slow, the prompt would be shown above the last answer.
    const last = unwrapped.message[sessionID]?.findLast(({ id }) => id !== prompt.id)
    // If the last other message was created at 5000 and this clock says 4200, the prompt gets 5001
    // and is sorted after it.
    const created = Math.max(prompt.time.created, (last?.time.created ?? 0) + 1)
    const message = snapshot({ ...prompt, time: { ...prompt.time, created } })
    // The lists of parts are sorted by id, so the pending parts are too. The filter returns a new
    // array, which leaves the caller's order alone.
    const pending = snapshot(parts.filter((part) => part.id && !SKIP_PARTS.has(part.type)).sort(byId))
    optimistic.set(message.id, { message, pending, isConfirmed: false })
    update((draft) => {
      // Creates the message list if no page was loaded yet. From then on, apply no longer ignores
      // events of this session.
      putMessage(draft, message)
      setParts(draft, message.id, pending)
    })
  }

  /** The server has the message. If a later page lacks it, it was deleted. */
  const confirm = (messageID: string) => updateOptimistic(messageID, (sent) => ({ ...sent, isConfirmed: true }))

  /** Removes only what the server doesn't have. */
  function removeOptimistic(messageID: string) {
    const sent = optimistic.get(messageID)
    if (!sent) return
    optimistic.delete(messageID)
    // Confirmed parts leave pending but stay in the store. With parts a and b and an echo of a,
    // the store has 2 parts and pending 1, so just b is removed. Without an echo it is 2 against
    // 2, and the whole message goes.
    const hasEchoedParts = (unwrapped.part[messageID]?.length ?? 0) > sent.pending.length
    update((draft) => {
      if (sent.isConfirmed || hasEchoedParts) for (const { id } of sent.pending) dropPart(draft, messageID, id)
      else dropMessage(draft, messageID)
    })
  }

  function applyPage(page: Page, events: readonly MessageEvent[]) {
    // The merge result is compared with these entries by identity, so they are read once and
    // reused below.
    const before = readEntries()
    const merged = mergePage({ entries: before, optimistic, range }, events, page)
    optimistic = new Map(merged.optimistic)
    range = merged.range
    const messages = [...merged.entries].flatMap(([id, { info }]) => {
      // Parts can arrive before their message. Such an entry adds nothing to the message list, but
      // its parts are still stored below.
      if (!info) return []
      return info === before.get(id)?.info ? info : snapshot(info)
    })
    update((draft) => {
      for (const id of before.keys()) if (!merged.entries.has(id)) setParts(draft, id, [])
      // Unchanged entries are skipped, which also keeps their streamed texts, since setParts would
      // delete them.
      for (const [id, entry] of merged.entries) if (entry !== before.get(id)) setParts(draft, id, entry.parts)
      setList(draft.message, sessionID, messages.sort(compareMessages))
      // Read back from the store, because putMessage changes these objects in place and they must
      // be the ones in the list.
      messagesByID = new Map(unwrapped.message[sessionID]?.map((info) => [info.id, info]))
    })
  }

  // Collects what is shown now as input for the merge. A part with a streamed text is copied with
  // that text, while other parts are passed as they are.
  function readEntries() {
    const streams = unwrapped.part_text_accum_delta
    const partsOf = (id: string) =>
      (unwrapped.part[id] ?? []).map((part) =>
        part.id in streams ? { ...part, text: readPartText(streams, part) } : part
      )
    const all = new Map<string, Entry>()
    for (const info of unwrapped.message[sessionID] ?? []) all.set(info.id, { info, parts: partsOf(info.id) })
    // Parts without a message get an entry without info, otherwise the merge would not know of
    // them.
    for (const id of idsWithParts) if (!all.has(id)) all.set(id, { parts: partsOf(id) })
    return all
  }

  const clear = () =>
    update((draft) => {
      for (const id of idsWithParts) {
        // Has to come before setParts, which removes the list that is read here. Deleting the
        // current id from the set during this loop is fine in JavaScript.
        releaseShortUrls(unwrapped.part[id] ?? [])
        setParts(draft, id, [])
      }
      delete draft.message[sessionID]
    })

  return {
    apply,
    applyPage,
    addOptimistic,
    confirm,
    removeOptimistic,
    clear,
    // A function, because the variable is reassigned by apply and applyPage.
    range: () => range,
    /** Returns whether the first message is a prompt that was loaded without all messages that follow it. */
    lacksPartOfTurn() {
      const first = unwrapped.message[sessionID]?.[0]
      return first !== undefined && range !== undefined && messageKey(first) < range.from
    },
    size: () => unwrapped.message[sessionID]?.length ?? 0,
    hasOptimistic: () => optimistic.size > 0
  }
}
