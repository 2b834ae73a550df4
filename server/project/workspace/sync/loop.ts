// Keeps this server's copy of a workspace's conversations up to date, and forwards the workspace's events to clients.

import { type Cause, Effect, Exit, Queue, type Scope, Stream } from "effect"
import { readEventStream } from "#common/client/event-stream.ts"
import { isRecord } from "#common/json.ts"
import type { GlobalEvent } from "#common/records/event.ts"
import type { Workspace } from "#common/records/workspace.ts"
import { openStream, type RemoteTarget } from "#server/project/workspace/remote.ts"
import type { Statuses } from "#server/project/workspace/status.ts"
import type { Replica } from "#server/project/workspace/sync/replica.ts"
import { GlobalBus } from "#server/runtime/event/global-bus.ts"

/** The number of events that are buffered while the history is read. Then the other server has to wait. */
const maxQueueLength = 10_000
const maxPauseMs = 120_000
/** Three heartbeats of the other server. A broken network connection may not report an error. */
const maxSilence = "30 seconds"

/** Reconnects for ever; ends only when its fiber is interrupted. */
export const syncWorkspaceLoop = Effect.fn("Workspace.syncLoop")(function* (
  { replica, statuses }: { readonly replica: Replica; readonly statuses: Statuses },
  { id: workspaceID, name }: Workspace,
  target: RemoteTarget
) {
  const wasPublishedHere = yield* trackPublishedEvents
  let attempt = 0

  const handleEvent = Effect.fnUntraced(function* (item: unknown) {
    if (!isGlobalEvent(item) || item.payload.type === "server.heartbeat" || wasPublishedHere(item)) return
    const { directory, project, payload } = item
    if ("syncEvent" in payload) {
      const { syncEvent } = payload
      const stored = yield* Effect.exit(replica.store(syncEvent))
      if (Exit.isFailure(stored)) {
        yield* Effect.logWarning("failed to replay global event", { workspaceID }, stored.cause)
        // Without this event, every later event of the conversation would be refused too.
        return yield* replica.catchUp(target, syncEvent.aggregateID)
      }
    }
    GlobalBus.emit({ ...(directory && { directory }), ...(project && { project }), workspace: workspaceID, payload })
  })

  const connectAndFollow = Effect.gen(function* () {
    const eventQueue = yield* Queue.bounded<unknown, Cause.Done>(maxQueueLength)
    const stream = yield* eventsOf(target)
    // Events are buffered before the history is read, so that none in between are lost.
    yield* Effect.forkScoped(
      Effect.ensuring(
        Stream.runForEach(stream, (item) => Queue.offer(eventQueue, item)),
        Queue.end(eventQueue)
      )
    )
    yield* replica.catchUp(target)
    attempt = 0
    statuses.set(workspaceID, "connected")
    yield* Stream.runForEach(Stream.fromQueue(eventQueue), handleEvent)
  }).pipe(Effect.scoped)

  while (true) {
    statuses.set(workspaceID, "connecting")
    const exit = yield* Effect.exit(connectAndFollow)
    if (Exit.isSuccess(exit)) statuses.set(workspaceID, "disconnected")
    else {
      statuses.set(workspaceID, "error")
      yield* Effect.logWarning("failed to connect to global sync", { workspace: name }, exit.cause)
    }
    yield* Effect.sleep(Math.min(maxPauseMs, 1000 * 2 ** attempt))
    attempt += 1
  }
})

const eventsOf = Effect.fnUntraced(function* (
  target: RemoteTarget
): Effect.fn.Return<Stream.Stream<unknown>, Error, Scope.Scope> {
  const { signal, response } = yield* openStream(target, "/global/event")
  const items = readEventStream(async () => response, { signal, sseMaxRetryAttempts: 1 })
  return Stream.fromAsyncIterable(items, (error) => error).pipe(Stream.orDie, Stream.timeout(maxSilence))
})

const isGlobalEvent = (item: unknown): item is GlobalEvent => isRecord(item) && isRecord(item["payload"])

/** At least this many of the newest events are remembered. */
const maxEntries = 10_000

/**
 * Returns a function that tells whether this server has published an event recently, whatever its origin. Without this
 * check, two servers that are connected to each other would forward events back and forth endlessly.
 */
const trackPublishedEvents = Effect.gen(function* () {
  let older = new Set<string>()
  let newer = new Set<string>()
  const remember = ({ payload }: GlobalEvent) => {
    newer.add(nameOf(payload))
    if (newer.size < maxEntries) return
    older = newer
    newer = new Set()
  }
  yield* Effect.acquireRelease(
    Effect.sync(() => GlobalBus.on(remember)),
    () => Effect.sync(() => GlobalBus.off(remember))
  )
  return ({ payload }: GlobalEvent) => newer.has(nameOf(payload)) || older.has(nameOf(payload))
})

/** A durable event is published twice: for clients, and for synchronization. */
const nameOf = (payload: GlobalEvent["payload"]) =>
  "syncEvent" in payload ? `sync ${payload.syncEvent.id}` : `${payload.id ?? payload.type}`
