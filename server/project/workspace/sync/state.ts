// Waits until this server's copy of a conversation has reached a given state.

import { Effect } from "effect"
import type { SqlClient } from "effect/sql"
import type { Replica } from "#server/project/workspace/sync/replica.ts"
import { waitUntil } from "#server/project/workspace/wait.ts"
import { latestSequence } from "#server/runtime/event/stored.ts"

/** The sequence number of the last event of each aggregate. */
export type SyncState = Readonly<Record<string, number>>

interface Awaited {
  readonly workspaceID: string
  readonly replica: Replica
  readonly state: SyncState
  readonly timeoutMs: number
}

/** Returns once this server has all events up to `state`, except for conversations that it ignores. */
export const waitUntilSynced = Effect.fn("Workspace.waitUntilSynced")((
  db: SqlClient.SqlClient,
  { workspaceID, replica, state, timeoutMs }: Awaited
) => {
  const synced = Effect.map(
    Effect.forEach(Object.entries(state), ([id, seq]) =>
      Effect.map(latestSequence(db, id), (own) => own >= seq || replica.isPassedOver(id))
    ),
    (reached) => reached.every(Boolean)
  )
  return waitUntil(synced, ({ workspace, payload }) => workspace === workspaceID || payload.type === "sync", timeoutMs)
})
