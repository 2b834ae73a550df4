// Copies a conversation into a new session. No client sees the new session before the copy is complete.

import { Array, Clock, Effect } from "effect"
import type { SqlError } from "effect/sql"
import { generateID } from "#common/identifier.ts"
import { Event } from "#common/records/event.ts"
import type { StoredMessage } from "#common/records/message.ts"
import type { Session, SessionRevert } from "#common/records/session.ts"
import { markAborted } from "#server/history/message/mark-aborted.ts"
import { timeOfUse } from "#server/history/session/record.ts"
import type { Database } from "#server/runtime/database/database.ts"
import type { PublishedEvent } from "#server/runtime/event/envelope.ts"
import type { EventBus } from "#server/runtime/event/event.ts"

/** Larger transactions would block other requests for too long. */
const stepsAtOnce = 20

interface Fork {
  /** Creates the new session without notifying listeners. */
  readonly create: Effect.Effect<PublishedEvent<{ readonly info: Session }>, SqlError.SqlError>
  /** Write the messages, also without notifying listeners. */
  readonly steps: (sessionID: string) => readonly Effect.Effect<unknown, SqlError.SqlError>[]
}

export const writeFork = Effect.fnUntraced(function* (
  { db, servers }: Database["Service"],
  events: EventBus,
  { create, steps }: Fork
) {
  const removeCopy = (sessionID: string) =>
    Effect.andThen(db`DELETE FROM session WHERE id = ${sessionID}`, events.remove(sessionID)).pipe(
      db.withTransaction,
      Effect.ignoreCause({ log: "Warn", message: "the unfinished copy of a conversation was not removed" })
    )
  const unfinished = yield* db<{ id: string; copied_by: string }>`
    SELECT id, copied_by FROM session WHERE copied_by IS NOT NULL`
  for (const { id, copied_by } of unfinished) if (!servers.isRunning(copied_by)) yield* removeCopy(id)

  const createCopy = Effect.tap(
    create,
    ({ data }) => db`UPDATE session SET copied_by = ${servers.ownName} WHERE id = ${data.info.id}`
  )
  const writeSteps = Effect.fnUntraced(function* (sessionID: string) {
    for (const chunk of Array.chunksOf(steps(sessionID), stepsAtOnce)) {
      yield* db.withTransaction(Effect.forEach(chunk, (step) => step, { discard: true }))
      yield* Effect.yieldNow
    }
  })
  const finishCopy = Effect.fnUntraced(function* (created: PublishedEvent<{ readonly info: Session }>) {
    const { data, location } = created
    const { id: sessionID, time } = data.info
    const updated = yield* timeOfUse(db, yield* Clock.currentTimeMillis)
    const info = { ...data.info, time: { ...time, updated } }
    yield* db`UPDATE session SET copied_by = NULL WHERE id = ${sessionID}`
    yield* events.announce(created)
    // The event's sequence number tells servers that follow this one how much they have to fetch.
    yield* events.publish(Event.SessionUpdated, { sessionID, info }, location && { location })
    return info
  }, db.withTransaction)

  return yield* Effect.uninterruptibleMask((restore) =>
    Effect.flatMap(db.withTransaction(createCopy), (created) => {
      const { id } = created.data.info
      return Effect.onError(Effect.andThen(restore(writeSteps(id)), finishCopy(created)), () => removeCopy(id))
    })
  )
}, Effect.orDie)

/**
 * Returns the writes that copy messages into another session under new identifiers, which are put into `copies`.
 * Listeners aren't notified, and the cost isn't counted again.
 */
export function copyConversation(
  events: EventBus,
  history: readonly StoredMessage[],
  { sessionID, copies }: { readonly sessionID: string; readonly copies: Map<string, string> }
) {
  const copyOf = (id: string) => copies.get(id) ?? id
  return history.map((message) =>
    Effect.gen(function* () {
      // A tool call that still runs reports its result to the original only, so the copy records it as aborted.
      const { info, parts } = markAborted(message, message.info.time.created)
      const messageID = generateID("message")
      copies.set(info.id, messageID)
      const parent = info.role === "assistant" && { parentID: copyOf(info.parentID) }
      const copied = { ...info, id: messageID, sessionID, ...parent }
      yield* events.publish(Event.MessageUpdated, { sessionID, info: copied }, { isQuiet: true })
      for (const part of parts) {
        const tail = part.type === "compaction" && part.tail_start_id
        const copiedPart = {
          ...part,
          id: generateID("part"),
          sessionID,
          messageID,
          ...(tail && { tail_start_id: copyOf(tail) })
        }
        yield* events.publish(Event.PartUpdated, { sessionID, part: copiedPart }, { isQuiet: true })
      }
    })
  )
}

/** Leaves out what a pending revert has undone, since the files no longer match it. */
export function withoutReverted(history: readonly StoredMessage[], revert: SessionRevert | undefined) {
  const messageIndex = history.findIndex(({ info }) => info.id === revert?.messageID)
  const revertedMessage = history[messageIndex]
  if (revertedMessage === undefined) return history
  const partIndex = revertedMessage.parts.findIndex(({ id }) => id === revert?.partID)
  return [
    ...history.slice(0, messageIndex),
    ...(partIndex < 0 ? [] : [{ ...revertedMessage, parts: revertedMessage.parts.slice(0, partIndex) }])
  ]
}
