// Resolves conflicts: two servers have continued the same conversation independently, and only one version can stay.

import { Effect } from "effect"
import type { SqlClient } from "effect/sql"
import { Event, versionedType } from "#common/records/event.ts"
import { parseWithAttachments } from "#server/runtime/event/attachment.ts"
import type { SerializedEvent } from "#server/runtime/event/envelope.ts"
import type { EventBus } from "#server/runtime/event/event.ts"

export interface ReplicaContext {
  readonly db: SqlClient.SqlClient
  readonly events: EventBus
  /** The workspace for which events are stored. */
  readonly ownerID: string
  /** Copies this server's version to a new conversation. */
  readonly keepCopy: (sessionID: string) => Effect.Effect<void, Error>
}

/**
 * If a local event has the sequence number of an event from the conversation's own server, deletes the local one and
 * all after it. If they contain messages, a copy of the conversation is kept. Changes of its record alone are dropped.
 */
export const resolveConflict = Effect.fn("Workspace.resolveConflict")(function* (
  { db, events, ownerID, keepCopy }: ReplicaContext,
  { id, aggregateID, seq }: SerializedEvent
) {
  const [other] = yield* Effect.orDie(db`
    SELECT 1 FROM event JOIN event_sequence USING (aggregate_id)
    WHERE aggregate_id = ${aggregateID} AND event.seq = ${seq} AND id <> ${id} AND owner_id = ${ownerID}`)
  if (other === undefined) return false

  const [lostMessage] = yield* Effect.orDie(db`
    SELECT 1 FROM event WHERE aggregate_id = ${aggregateID} AND seq >= ${seq} AND type <> ${sessionUpdated} LIMIT 1`)
  if (lostMessage !== undefined) yield* Effect.orDie(keepCopy(aggregateID))
  yield* Effect.gen(function* () {
    const rows = yield* db<{ id: string; seq: number; type: string; data: string }>`
      SELECT id, seq, type, data FROM event WHERE aggregate_id = ${aggregateID} AND seq < ${seq} ORDER BY seq`
    const before = yield* Effect.forEach(rows, (row) =>
      Effect.map(parseWithAttachments(db, row.data), (data) => ({ ...row, aggregateID, data }))
    )
    yield* db`DELETE FROM session WHERE id = ${aggregateID}`
    yield* events.remove(aggregateID)
    for (const event of before) yield* events.replay(event, { ownerID })
  }).pipe(db.withTransaction, Effect.orDie)
  return true
})

const sessionUpdated = versionedType(Event.SessionUpdated.type, Event.SessionUpdated.durable.version)
