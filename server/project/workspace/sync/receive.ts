// What another server hands over to this one.

import { Effect } from "effect"
import { type SqlClient } from "effect/sql"
import { Event, versionedType } from "#common/event.ts"
import { isRecord } from "#common/json.ts"
import { addProject } from "#server/project/identity/table.ts"
import { type SerializedEvent } from "#server/runtime/event/envelope.ts"
import { type EventBus } from "#server/runtime/event/event.ts"

export interface Delivery {
  readonly events: readonly [SerializedEvent, ...ReadonlyArray<SerializedEvent>]
  /** The workspace that this server serves, if any. */
  readonly workspaceID: string | undefined
  readonly worktree: string
}

/** Takes over a conversation, or more of it. Nobody is told: it is not at work here yet. */
export const receiveEvents = Effect.fn("Workspace.receiveEvents")(function* (
  { db, events: bus }: { readonly db: SqlClient.SqlClient; readonly events: EventBus },
  { events, workspaceID, worktree }: Delivery
) {
  const [{ data }] = events
  // The other server may know the project under an identifier that is new here.
  const { projectID } = isRecord(data) && isRecord(data["info"]) ? data["info"] : {}
  if (typeof projectID === "string") yield* addProject(db, { id: projectID, worktree })
  if (workspaceID !== undefined) yield* dropLastVisit(db, events, workspaceID)
  yield* bus.replayAll(events, { strictOwner: true, ...(workspaceID !== undefined && { ownerID: workspaceID }) })
})

/**
 * A conversation that was here before has gone on elsewhere. If nothing was said here since it left, then all that this
 * server has beyond the other one are changes of the record, which comes along anyway.
 */
const dropLastVisit = Effect.fnUntraced(
  function* (db: SqlClient.SqlClient, events: Delivery["events"], workspaceID: string) {
    const [{ aggregateID }] = events
    const given = JSON.stringify(Object.fromEntries(events.map(({ seq, id }) => [seq, id])))
    const [fork] = yield* db<{ seq: number }>`
      SELECT event.seq FROM event JOIN event_sequence USING (aggregate_id) JOIN json_each(${given}) ON key = event.seq
      WHERE aggregate_id = ${aggregateID} AND owner_id = ${workspaceID} AND event.seq > 0 AND event.id <> value
      ORDER BY event.seq LIMIT 1`
    if (fork === undefined) return
    const rest = db`aggregate_id = ${aggregateID} AND seq >= ${fork.seq}`
    const [said] = yield* db`SELECT 1 FROM event WHERE ${rest} AND type <> ${sessionUpdated} LIMIT 1`
    if (said !== undefined) return
    yield* db`DELETE FROM event WHERE ${rest}`
    yield* db`UPDATE event_sequence SET seq = ${fork.seq - 1} WHERE aggregate_id = ${aggregateID}`
  },
  (work, db) => Effect.orDie(db.withTransaction(work))
)

const sessionUpdated = versionedType(Event.SessionUpdated.type, Event.SessionUpdated.durable.version)
