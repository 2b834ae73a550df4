// What this server gives to another one that keeps the same conversations, and takes from it.

import { Effect } from "effect"
import { type SqlClient } from "effect/sql"
import { isRecord, type JsonRecord } from "#common/json.ts"
import { addProject } from "#server/project/identity/table.ts"
import { type SerializedEvent } from "#server/runtime/event/envelope.ts"
import { type EventBus } from "#server/runtime/event/event.ts"

/** All stored events but those that the other server knows: it has each of these aggregates up to a number. */
export const unknownEvents = Effect.fn("Workspace.unknownEvents")(function* (
  db: SqlClient.SqlClient,
  known: Readonly<Record<string, number>>
) {
  const rows = yield* db<{ id: string; aggregate_id: string; seq: number; type: string; data: string }>`
    SELECT id, aggregate_id, seq, type, data FROM event
    WHERE seq > coalesce((SELECT value FROM json_each(${JSON.stringify(known)}) WHERE key = aggregate_id), -1)
    ORDER BY seq, id`
  return rows.map((row) => ({ ...row, data: JSON.parse(row.data) as JsonRecord }))
}, Effect.orDie)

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
  yield* bus.replayAll(events, { strictOwner: true, ...(workspaceID !== undefined && { ownerID: workspaceID }) })
})
