// This server's copy of the conversations in a remote workspace.

import { Cause, Effect, Exit, Semaphore, Stream } from "effect"
import { isRecord } from "#common/json.ts"
import { Event, versionedType } from "#common/records/event.ts"
import type { Workspace } from "#common/records/workspace.ts"
import { askForSuccess, type RemoteTarget } from "#server/project/workspace/remote.ts"
import { readHistory } from "#server/project/workspace/sync/history.ts"
import { type ReplicaContext, resolveConflict } from "#server/project/workspace/sync/resolve-conflict.ts"
import { joinTransaction } from "#server/runtime/database/database.ts"
import { deleteEvents } from "#server/runtime/event/attachment.ts"
import type { SerializedEvent } from "#server/runtime/event/envelope.ts"
import { WorkspaceRef } from "#server/runtime/instance/instance.ts"

/** Larger batches would block other work for too long, and a single event may contain a PDF. */
const batchLength = 20

export type Replica = ReturnType<typeof makeReplica>

export function makeReplica(
  replicaContext: Omit<ReplicaContext, "ownerID">,
  { id: workspaceID, projectID }: Workspace
) {
  const { db, events } = replicaContext
  const context = { ...replicaContext, ownerID: workspaceID }
  const oneAtATime = Semaphore.makeUnsafe(1)
  /**
   * The last sequence number of each conversation that the other server has sent but that isn't part of this workspace.
   */
  const ignoredSequences = new Map<string, number>()
  let count = 0

  /**
   * Whether an event belongs to this workspace. Conversations of other projects don't, nor those that both servers have
   * and that have moved elsewhere.
   */
  const isOurs = Effect.fnUntraced(function* ({ aggregateID, seq, data }: SerializedEvent) {
    const [row] = yield* Effect.orDie(
      db<{ owner_id: string | null }>`SELECT owner_id FROM event_sequence WHERE aggregate_id = ${aggregateID}`
    )
    if (row !== undefined) return row.owner_id === workspaceID
    const info = isRecord(data) && isRecord(data["info"]) ? data["info"] : {}
    return seq === 0 && info["projectID"] === projectID
  })

  const storeEvent = Effect.fnUntraced(
    function* (event: SerializedEvent, acceptedIDs: Set<string> = new Set()) {
      const { aggregateID, seq } = event
      count += 1
      if (!acceptedIDs.has(aggregateID) && !(yield* isOurs(event))) return void ignoredSequences.set(aggregateID, seq)
      acceptedIDs.add(aggregateID)
      ignoredSequences.delete(aggregateID)
      yield* events.replay(event, { publish: true, ownerID: workspaceID })
      // The other server may not know the identifier of its own workspace.
      if (event.type.startsWith("session."))
        yield* db`UPDATE session SET workspace_id = ${workspaceID} WHERE id = ${aggregateID} AND workspace_id IS NOT ${workspaceID}`
      // The sequence number is kept for callers that wait for it.
      if (event.type === sessionDeleted) yield* deleteEvents(db, aggregateID)
    },
    joinTransaction(db),
    Effect.orDie
  )

  /**
   * If an event conflicts with a local one, resolves the conflict and retries. The other server may have continued from an earlier
   * state, for instance after a power failure.
   */
  const storeResolvingConflict = (event: SerializedEvent) =>
    Effect.catchCause(storeEvent(event), (cause) =>
      Effect.flatMap(resolveConflict(context, event), (isResolved) =>
        isResolved ? storeEvent(event) : Effect.failCause(cause)
      )
    )

  /** Fetches and stores new events. If a conversation fails, the others are still stored. */
  const fetchHistory = Effect.fnUntraced(function* (target: RemoteTarget, refetchedID?: string) {
    const rows = yield* Effect.orDie(db<{ id: string; seq: number }>`
      SELECT session.id, seq FROM session JOIN event_sequence ON aggregate_id = session.id
      WHERE workspace_id = ${workspaceID}`)
    const known = [...ignoredSequences, ...rows.map(({ id, seq }) => [id, seq] as const)]
    const body = Object.fromEntries(known.filter(([id]) => id !== refetchedID))
    const path = `/sync/history?${new URLSearchParams({ project: projectID })}`
    const response = yield* askForSuccess(target, { path, body }, "Workspace history HTTP failure: ")

    const failedIDs = new Set<string>()
    const acceptedIDs = new Set<string>()
    const storeOneByOne = Effect.fnUntraced(function* (batch: readonly SerializedEvent[]) {
      for (const event of batch) {
        const { aggregateID } = event
        const result = failedIDs.has(aggregateID) ? Exit.void : yield* Effect.exit(storeResolvingConflict(event))
        if (Exit.isSuccess(result)) continue
        if (Cause.hasInterrupts(result.cause)) return yield* result
        failedIDs.add(aggregateID)
        yield* Effect.logWarning("failed to replay stored event", { workspaceID, aggregateID }, result.cause)
      }
    })
    const storeBatch = Effect.fnUntraced(function* (batch: readonly SerializedEvent[]) {
      if (failedIDs.size > 0) return yield* storeOneByOne(batch)
      // One transaction per batch is much faster. If it fails, it is rolled back, and the events are stored one by one.
      const batchResult = yield* Effect.exit(
        db.withTransaction(Effect.forEach(batch, (event) => storeEvent(event, acceptedIDs), { discard: true }))
      )
      if (Exit.isFailure(batchResult)) yield* storeOneByOne(batch)
    })
    const history = Stream.fromAsyncIterable(readHistory(response), (error) => error as Error)
    yield* Stream.runForEach(Stream.grouped(history, batchLength), storeBatch)
  })

  const catchUp = Effect.fn("Workspace.syncHistory")(fetchHistory, (work) =>
    work.pipe(Effect.provideService(WorkspaceRef, workspaceID), oneAtATime.withPermit)
  )

  return {
    catchUp,
    /** Stores an event that the other server has just published. */
    store: (event: SerializedEvent) => oneAtATime.withPermit(storeResolvingConflict(event)),
    /** The number of events received so far. */
    count: () => count,
    /** Whether this server ignores the conversation, and will get no more of its events. */
    isIgnored: (aggregateID: string) => ignoredSequences.has(aggregateID)
  }
}

const sessionDeleted = versionedType(Event.SessionDeleted.type, Event.SessionDeleted.durable.version)
