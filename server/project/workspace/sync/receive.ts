// Receives conversations that another server sends to this one.

import { Effect } from "effect"
import { isRecord } from "#common/json.ts"
import { addProject } from "#server/project/identity/table.ts"
import { type ReplicaContext, resolveConflict } from "#server/project/workspace/sync/resolve-conflict.ts"
import type { SerializedEvent } from "#server/runtime/event/envelope.ts"

export interface Delivery {
  readonly events: readonly [SerializedEvent, ...(readonly SerializedEvent[])]
  /** The workspace that this server was started for, if any. */
  readonly workspaceID: string | undefined
  readonly worktree: string
}

/** Stores the events of a conversation. They aren't published, since the conversation isn't active here yet. */
export const receiveEvents = Effect.fn("Workspace.receiveEvents")(function* (
  context: Omit<ReplicaContext, "ownerID">,
  { events, workspaceID: ownerID, worktree }: Delivery
) {
  const [{ data }] = events
  // The other server may use a project identifier that is unknown here.
  const { projectID } = isRecord(data) && isRecord(data["info"]) ? data["info"] : {}
  if (typeof projectID === "string") yield* addProject(context.db, { id: projectID, worktree })
  if (ownerID !== undefined) {
    const { db } = context
    // This server may already have a copy, because it is connected to the other server.
    yield* db`
      UPDATE event_sequence SET owner_id = ${ownerID}
      WHERE aggregate_id = ${events[0].aggregateID} AND owner_id IN (SELECT id FROM workspace)`.pipe(
      db.withTransaction,
      Effect.orDie
    )
    // The conversation may have been here before, and continued on the other server.
    yield* Effect.findFirst(events, (event) => resolveConflict({ ...context, ownerID }, event))
  }
  yield* context.events.replayAll(events, { strictOwner: true, ...(ownerID !== undefined && { ownerID }) })
})
