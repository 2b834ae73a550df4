// Writes the copy of a conversation. Nobody sees the new session before it is whole.

import { Array, Clock, Effect } from "effect"
import type { SqlError } from "effect/sql"
import { Event } from "#common/event.ts"
import type { Session } from "#common/session.ts"
import { timeOfUse } from "#server/history/session/record.ts"
import type { Database } from "#server/runtime/database/database.ts"
import type { PublishedEvent } from "#server/runtime/event/envelope.ts"
import type { EventBus } from "#server/runtime/event/event.ts"

/** More in one transaction would hold up every other request for too long. */
const stepsAtOnce = 20

interface Fork {
  /** Publishes the creation of the new session quietly. */
  readonly create: Effect.Effect<PublishedEvent<{ readonly info: Session }>, SqlError.SqlError>
  /** The messages, which are published quietly too. */
  readonly steps: (sessionID: string) => readonly Effect.Effect<unknown, SqlError.SqlError>[]
}

export const writeFork = Effect.fnUntraced(function* (
  { db, servers }: Database["Service"],
  events: EventBus,
  { create, steps }: Fork
) {
  const remove = (sessionID: string) =>
    Effect.andThen(db`DELETE FROM session WHERE id = ${sessionID}`, events.remove(sessionID)).pipe(
      db.withTransaction,
      Effect.ignoreCause({ log: "Warn", message: "the unfinished copy of a conversation was not removed" })
    )
  const unfinished = yield* db<{ id: string; copied_by: string }>`
    SELECT id, copied_by FROM session WHERE copied_by IS NOT NULL`
  for (const { id, copied_by } of unfinished) if (!servers.isRunning(copied_by)) yield* remove(id)

  const begin = Effect.tap(
    create,
    ({ data }) => db`UPDATE session SET copied_by = ${servers.own} WHERE id = ${data.info.id}`
  )
  const fill = Effect.fnUntraced(function* (sessionID: string) {
    for (const some of Array.chunksOf(steps(sessionID), stepsAtOnce)) {
      yield* db.withTransaction(Effect.forEach(some, (step) => step, { discard: true }))
      yield* Effect.yieldNow
    }
  })
  const finish = Effect.fnUntraced(function* (created: PublishedEvent<{ readonly info: Session }>) {
    const { data, location } = created
    const { id: sessionID, time } = data.info
    const updated = yield* timeOfUse(db, yield* Clock.currentTimeMillis)
    const info = { ...data.info, time: { ...time, updated } }
    yield* db`UPDATE session SET copied_by = NULL WHERE id = ${sessionID}`
    yield* events.announce(created)
    // Its number tells servers that follow this one how much they have to fetch.
    yield* events.publish(Event.SessionUpdated, { sessionID, info }, location && { location })
    return info
  }, db.withTransaction)

  return yield* Effect.uninterruptibleMask((restore) =>
    Effect.flatMap(db.withTransaction(begin), (created) => {
      const { id } = created.data.info
      return Effect.onError(Effect.andThen(restore(fill(id)), finish(created)), () => remove(id))
    })
  )
}, Effect.orDie)
