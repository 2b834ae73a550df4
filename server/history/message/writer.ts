// Writes the messages and parts of a conversation as events, and keeps the session's time and cost up to date.

import { Effect } from "effect"
import { Event, type EventData } from "#common/records/event.ts"
import type { Message, Part, ReasoningPart, TextPart } from "#common/records/message.ts"
import { forgetText, rememberText } from "#server/history/live-text.ts"
import { partToRow } from "#server/history/message/row.ts"
import { type SessionRecords, timeOfUse } from "#server/history/session/record.ts"
import { addUsage } from "#server/history/usage.ts"
import { Database } from "#server/runtime/database/database.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"

export const makeMessageWriter = Effect.fnUntraced(function* (sessions: SessionRecords) {
  const { db } = yield* Database
  const events = yield* EventV2Bridge

  const updateMessage = Effect.fn("Session.updateMessage")(
    function* <A extends Message>(message: A) {
      const { id, sessionID } = message
      const [row] = yield* db<{ known: string | null; created: number | null; newest: number | null }>`
        SELECT message.session_id AS known, message.time_created AS created,
          (SELECT max(time_created) FROM message WHERE session_id = session.id) AS newest
        FROM session LEFT JOIN message ON message.id = ${id} WHERE session.id = ${sessionID}`
      if (row === undefined) return yield* Effect.as(logLateWrite("message", message), message)
      if (row.known !== null && row.known !== sessionID) {
        return yield* Effect.die(new Error(`message ${id} belongs to another session`))
      }

      // A new message sorts after all existing ones, even if the clock was set back or two prompts raced.
      const created = row.created ?? Math.max(message.time.created, (row.newest ?? -1) + 1)
      const info: A = created === message.time.created ? message : { ...message, time: { ...message.time, created } }
      yield* events.publish(Event.MessageUpdated, { sessionID, info })
      if (info.role === "user" && row.created === null) {
        const updated = yield* timeOfUse(db, message.time.created)
        yield* sessions.change(sessionID, (session) => ({ ...session, time: { ...session.time, updated } }))
      }
      return info
    },
    db.withTransaction,
    Effect.orDie
  )

  const updatePart = Effect.fn("Session.updatePart")(
    function* <A extends Part>(part: A) {
      const { id, sessionID, messageID } = part
      const [row] = yield* db<{ known: string | null }>`
        SELECT part.message_id AS known FROM message LEFT JOIN part ON part.id = ${id}
        WHERE message.id = ${messageID} AND message.session_id = ${sessionID}`
      if (row === undefined) return yield* Effect.as(logLateWrite("part", part), part)
      if (row.known !== null && row.known !== messageID) {
        return yield* Effect.die(new Error(`part ${id} belongs to another message`))
      }

      yield* events.publish(Event.PartUpdated, { sessionID, part })
      if (part.type === "step-finish" && row.known === null) {
        yield* sessions.change(sessionID, (session) => ({ ...session, ...addUsage(session, part) }))
      }
      return part
    },
    db.withTransaction,
    Effect.orDie,
    (update, part) => Effect.tap(update, () => Effect.sync(() => forgetText(part.id)))
  )

  const appendText = (part: TextPart | ReasoningPart, delta: string) =>
    Effect.suspend(() => {
      rememberText(part.id, part.text)
      const { id: partID, sessionID, messageID } = part
      const offset = part.text.length - delta.length
      return Effect.asVoid(
        events.publish(Event.PartDelta, { sessionID, messageID, partID, field: "text", offset, delta })
      )
    })

  const keepPart = Effect.fn("Session.keepPart")(
    function* (part: Part) {
      yield* db`UPDATE part SET data = ${partToRow(part).data} WHERE id = ${part.id}`
    },
    db.withTransaction,
    Effect.orDie
  )

  return {
    updateMessage,
    updatePart,
    appendText,
    keepPart,
    removeMessage: (message: EventData<typeof Event.MessageRemoved>) =>
      Effect.asVoid(events.publish(Event.MessageRemoved, message)),
    removePart: (part: EventData<typeof Event.PartRemoved>) => Effect.asVoid(events.publish(Event.PartRemoved, part))
  }
})

/**
 * Logs a write that arrived after its conversation was removed. It isn't stored, or it would restore the conversation.
 */
const logLateWrite = (kind: string, { id, sessionID }: Message | Part) =>
  Effect.logDebug(`a late ${kind} was not stored`, { id, "session.id": sessionID })
