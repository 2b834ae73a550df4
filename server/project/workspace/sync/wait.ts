// Waits for conditions that depend on events of the server, such as the state of a synchronized conversation.

import { Effect } from "effect"
import type { SqlClient } from "effect/sql"
import type { GlobalEvent } from "#common/records/event.ts"
import type { Replica } from "#server/project/workspace/sync/replica.ts"
import { GlobalBus } from "#server/runtime/event/global-bus.ts"
import { latestSequence } from "#server/runtime/event/stored.ts"

/** The sequence number of the last event of each aggregate. */
export type SyncState = Readonly<Record<string, number>>

interface SyncTarget {
  readonly workspaceID: string
  readonly replica: Replica
  readonly state: SyncState
  readonly timeoutMs: number
}

/** Returns once this server has all events up to `state`, except for conversations that it ignores. */
export const waitUntilSynced = Effect.fn("Workspace.waitUntilSynced")((
  db: SqlClient.SqlClient,
  { workspaceID, replica, state, timeoutMs }: SyncTarget
) => {
  const synced = Effect.map(
    Effect.forEach(Object.entries(state), ([id, seq]) =>
      Effect.map(latestSequence(db, id), (latest) => latest >= seq || replica.isIgnored(id))
    ),
    (reached) => reached.every(Boolean)
  )
  return waitUntil(synced, ({ workspace, payload }) => workspace === workspaceID || payload.type === "sync", timeoutMs)
})

/** Checks the condition at once, and again after each event for which `isRelevant` is true. */
export const waitUntil = <E>(
  isReached: Effect.Effect<boolean, E>,
  isRelevant: (event: GlobalEvent) => boolean,
  timeoutMs: number
) =>
  Effect.scoped(
    Effect.gen(function* () {
      let nextEvent = Promise.withResolvers<void>()
      const onEvent = (event: GlobalEvent) => void (isRelevant(event) && nextEvent.resolve())
      // Subscribes before the first check, so that no event in between is missed.
      yield* Effect.acquireRelease(
        Effect.sync(() => GlobalBus.on(onEvent)),
        () => Effect.sync(() => GlobalBus.off(onEvent))
      )
      while (true) {
        nextEvent = Promise.withResolvers()
        if (yield* isReached) return
        yield* Effect.promise(() => nextEvent.promise)
      }
    })
  ).pipe(
    Effect.timeoutOrElse({
      duration: timeoutMs,
      orElse: () => Effect.fail(new Error("Timed out waiting for global event"))
    })
  )
