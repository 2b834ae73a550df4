// What another server hands over to this one.

import { Effect } from "effect"
import { isRecord } from "#common/json.ts"
import { addProject } from "#server/project/identity/table.ts"
import { type Copy, makeRoom } from "#server/project/workspace/sync/rewind.ts"
import type { SerializedEvent } from "#server/runtime/event/envelope.ts"

export interface Delivery {
  readonly events: readonly [SerializedEvent, ...(readonly SerializedEvent[])]
  /** The workspace that this server serves, if any. */
  readonly workspaceID: string | undefined
  readonly worktree: string
}

/** Takes over a conversation, or more of it. Nobody is told: it is not at work here yet. */
export const receiveEvents = Effect.fn("Workspace.receiveEvents")(function* (
  copy: Omit<Copy, "ownerID">,
  { events, workspaceID: ownerID, worktree }: Delivery
) {
  const [{ data }] = events
  // The other server may know the project under an identifier that is new here.
  const { projectID } = isRecord(data) && isRecord(data["info"]) ? data["info"] : {}
  if (typeof projectID === "string") yield* addProject(copy.db, { id: projectID, worktree })
  if (ownerID !== undefined) {
    const { db } = copy
    // This server may follow the other one, and have a copy for that reason.
    yield* db`
      UPDATE event_sequence SET owner_id = ${ownerID}
      WHERE aggregate_id = ${events[0].aggregateID} AND owner_id IN (SELECT id FROM workspace)`.pipe(
      db.withTransaction,
      Effect.orDie
    )
    // Or it was here before, and has gone on elsewhere.
    yield* Effect.findFirst(events, (event) => makeRoom({ ...copy, ownerID }, event))
  }
  yield* copy.events.replayAll(events, { strictOwner: true, ...(ownerID !== undefined && { ownerID }) })
})
