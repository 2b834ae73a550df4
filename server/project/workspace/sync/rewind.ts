// Two servers have gone on with one conversation, each without the other. It can only go on in one way.

import { Effect } from "effect"
import type { SqlClient } from "effect/sql"
import { Event, versionedType } from "#common/event.ts"
import type { SerializedEvent } from "#server/runtime/event/envelope.ts"
import type { EventBus } from "#server/runtime/event/event.ts"

export interface Copy {
  readonly db: SqlClient.SqlClient
  readonly events: EventBus
  /** Whom the other server's events are taken over for. */
  readonly ownerID: string
  /** Makes a conversation of its own out of what this server has. */
  readonly keep: (sessionID: string) => Effect.Effect<void, Error>
}

/**
 * Makes room for an event of the server on which the conversation lives, if another one has its number here. What was
 * said since then is kept as a conversation of its own; changes of the record alone are not.
 */
export const makeRoom = Effect.fn("Workspace.makeRoom")(function* (
  { db, events, ownerID, keep }: Copy,
  { id, aggregateID, seq }: SerializedEvent
) {
  const [other] = yield* Effect.orDie(db`
    SELECT 1 FROM event JOIN event_sequence USING (aggregate_id)
    WHERE aggregate_id = ${aggregateID} AND event.seq = ${seq} AND id <> ${id} AND owner_id = ${ownerID}`)
  if (other === undefined) return false

  const [said] = yield* Effect.orDie(db`
    SELECT 1 FROM event WHERE aggregate_id = ${aggregateID} AND seq >= ${seq} AND type <> ${sessionUpdated} LIMIT 1`)
  if (said !== undefined) yield* Effect.orDie(keep(aggregateID))
  yield* Effect.gen(function* () {
    const before = yield* db<{ id: string; seq: number; type: string; data: string }>`
      SELECT id, seq, type, data FROM event WHERE aggregate_id = ${aggregateID} AND seq < ${seq} ORDER BY seq`
    yield* db`DELETE FROM session WHERE id = ${aggregateID}`
    yield* events.remove(aggregateID)
    for (const { data, ...event } of before) {
      yield* events.replay({ ...event, aggregateID, data: JSON.parse(data) }, { ownerID })
    }
  }).pipe(db.withTransaction, Effect.orDie)
  return true
})

const sessionUpdated = versionedType(Event.SessionUpdated.type, Event.SessionUpdated.durable.version)
