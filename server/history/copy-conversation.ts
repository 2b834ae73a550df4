import { Effect } from "effect"
import { Event } from "#common/event.ts"
import { generateID } from "#common/identifier.ts"
import type { StoredMessage } from "#common/message.ts"
import type { SessionRevert } from "#common/session.ts"
import { cutOff } from "#server/history/message/cut-off.ts"
import type { EventBus } from "#server/runtime/event/event.ts"

/** Writes messages into another session, under new identifiers, and tells nobody. What they cost has been paid already. */
export function copyConversation(events: EventBus, history: readonly StoredMessage[], sessionID: string) {
  const copies = new Map<string, string>()
  const copyOf = (id: string) => copies.get(id) ?? id
  return history.map((message) =>
    Effect.gen(function* () {
      // What still runs tells its end to the original.
      const { info, parts } = cutOff(message, message.info.time.created)
      const messageID = generateID("message")
      copies.set(info.id, messageID)
      const answered = info.role === "assistant" && { parentID: copyOf(info.parentID) }
      const copied = { ...info, id: messageID, sessionID, ...answered }
      yield* events.publish(Event.MessageUpdated, { sessionID, info: copied }, { isQuiet: true })
      for (const part of parts) {
        const tail = part.type === "compaction" && part.tail_start_id
        const moved = {
          ...part,
          id: generateID("part"),
          sessionID,
          messageID,
          ...(tail && { tail_start_id: copyOf(tail) })
        }
        yield* events.publish(Event.PartUpdated, { sessionID, part: moved }, { isQuiet: true })
      }
    })
  )
}

/** The files are as if it had never been said. */
export function withoutReverted(history: readonly StoredMessage[], revert: SessionRevert | undefined) {
  const at = history.findIndex(({ info }) => info.id === revert?.messageID)
  const point = history[at]
  if (point === undefined) return history
  const cut = point.parts.findIndex(({ id }) => id === revert?.partID)
  return [...history.slice(0, at), ...(cut < 0 ? [] : [{ ...point, parts: point.parts.slice(0, cut) }])]
}
