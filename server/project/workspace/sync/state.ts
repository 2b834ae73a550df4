// How far this server's copy of other servers' events has come.

import { Effect, Fiber } from "effect"
import { type SqlClient } from "effect/sql"
import { waitEvent } from "#server/project/workspace/wait-event.ts"
import { latestSequence } from "#server/runtime/event/stored.ts"

/** The number of the last event of each aggregate. */
export type SyncState = Readonly<Record<string, number>>

const synced = (db: SqlClient.SqlClient, state: SyncState) =>
  Effect.map(
    Effect.forEach(Object.entries(state), ([id, seq]) => Effect.map(latestSequence(db, id), (own) => own >= seq)),
    (reached) => reached.every(Boolean)
  )

/** Returns once this server knows all that the state speaks of. */
export const waitUntilSynced = Effect.fn("Workspace.waitUntilSynced")(function* (
  db: SqlClient.SqlClient,
  {
    workspaceID,
    state,
    timeoutMs
  }: { readonly workspaceID: string; readonly state: SyncState; readonly timeoutMs: number }
) {
  const deadline = Date.now() + timeoutMs
  while (true) {
    // Listens before it looks: what arrives between the two is not missed.
    const next = yield* Effect.forkChild(
      waitEvent(
        ({ workspace, payload }) => workspace === workspaceID || payload.type === "sync",
        deadline - Date.now()
      ),
      { startImmediately: true }
    )
    if (yield* synced(db, state)) return yield* Fiber.interrupt(next)
    yield* Fiber.join(next)
  }
})
