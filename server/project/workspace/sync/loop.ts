// Keeps this server's copy of another server's conversations up to date, and tells its clients what happens there.

import { type Cause, Effect, Exit, Queue, type Scope, Stream } from "effect"
import { type SqlClient } from "effect/sql"
import { readEventStream } from "#common/client/event-stream.ts"
import { type GlobalEvent } from "#common/event.ts"
import { isRecord } from "#common/json.ts"
import { type Workspace } from "#common/workspace.ts"
import { open, type RemoteTarget } from "#server/project/workspace/remote.ts"
import { type Statuses } from "#server/project/workspace/status.ts"
import { syncHistory } from "#server/project/workspace/sync/history.ts"
import { recentlyAnnounced } from "#server/project/workspace/sync/recent.ts"
import { type EventBus } from "#server/runtime/event/event.ts"
import { GlobalBus } from "#server/runtime/event/global-bus.ts"

interface Surroundings {
  readonly db: SqlClient.SqlClient
  readonly events: EventBus
  readonly statuses: Statuses
}

/** Events that may wait while the history is read. After that the other server has to. */
const longestQueue = 10_000
const longestPauseMs = 120_000

/** Ends only with its fiber. */
export const syncWorkspaceLoop = Effect.fn("Workspace.syncLoop")(function* (
  { db, events, statuses }: Surroundings,
  workspace: Workspace,
  target: RemoteTarget
) {
  const { id: workspaceID, name } = workspace
  const isKnown = yield* recentlyAnnounced
  const catchUp = syncHistory({ db, events }, workspace, target)
  let attempt = 0

  const take = Effect.fnUntraced(function* (item: unknown) {
    if (!isGlobalEvent(item) || item.payload.type === "server.heartbeat" || isKnown(item)) return
    const { directory, project, payload } = item
    if ("syncEvent" in payload) {
      const replayed = yield* Effect.exit(events.replay(payload.syncEvent, { publish: true, ownerID: workspaceID }))
      if (Exit.isFailure(replayed)) {
        yield* Effect.logWarning("failed to replay global event", { workspaceID }, replayed.cause)
        // Without it, every later event of the conversation would be refused too.
        return yield* catchUp
      }
    }
    GlobalBus.emit({ ...(directory && { directory }), ...(project && { project }), workspace: workspaceID, payload })
  })

  const follow = Effect.gen(function* () {
    const arrived = yield* Queue.bounded<unknown, Cause.Done>(longestQueue)
    const stream = yield* eventsOf(target)
    // From now on, or what happens while the history is taken over would be lost.
    yield* Effect.forkScoped(
      Effect.ensuring(
        Stream.runForEach(stream, (item) => Queue.offer(arrived, item)),
        Queue.end(arrived)
      )
    )
    yield* catchUp
    attempt = 0
    statuses.set(workspaceID, "connected")
    yield* Stream.runForEach(Stream.fromQueue(arrived), take)
  }).pipe(Effect.scoped)

  while (true) {
    statuses.set(workspaceID, "connecting")
    const exit = yield* Effect.exit(follow)
    if (Exit.isSuccess(exit)) statuses.set(workspaceID, "disconnected")
    else {
      statuses.set(workspaceID, "error")
      yield* Effect.logWarning("failed to connect to global sync", { workspace: name }, exit.cause)
    }
    yield* Effect.sleep(Math.min(longestPauseMs, 1000 * 2 ** attempt))
    attempt += 1
  }
})

const eventsOf = Effect.fnUntraced(function* (
  target: RemoteTarget
): Effect.fn.Return<Stream.Stream<unknown>, Error, Scope.Scope> {
  const { signal, response } = yield* open(target, "/global/event")
  const items = readEventStream(async () => response, { signal, sseMaxRetryAttempts: 1 })
  return Stream.orDie(Stream.fromAsyncIterable(items, (error) => error))
})

const isGlobalEvent = (item: unknown): item is GlobalEvent => isRecord(item) && isRecord(item["payload"])
