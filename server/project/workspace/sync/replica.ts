// This server's copy of the conversations of a workspace that lives on another one.

import { Cause, Effect, Exit, Semaphore, Stream } from "effect"
import { Event, versionedType } from "#common/event.ts"
import { isRecord } from "#common/json.ts"
import type { Workspace } from "#common/workspace.ts"
import { askWell, type RemoteTarget } from "#server/project/workspace/remote.ts"
import { readHistory } from "#server/project/workspace/sync/history.ts"
import { type Copy, makeRoom } from "#server/project/workspace/sync/rewind.ts"
import { joiningTransaction } from "#server/runtime/database/database.ts"
import type { SerializedEvent } from "#server/runtime/event/envelope.ts"
import { WorkspaceRef } from "#server/runtime/instance/instance.ts"

/** More would hold back other work for too long, and one event may hold a PDF. */
const batchLength = 20

export type Replica = ReturnType<typeof makeReplica>

export function makeReplica(surroundings: Omit<Copy, "ownerID">, { id: workspaceID, projectID }: Workspace) {
  const { db, events } = surroundings
  const copy = { ...surroundings, ownerID: workspaceID }
  const oneAtATime = Semaphore.makeUnsafe(1)
  /** The other server's conversations that are none of this workspace, with the last number that it has told of each. */
  const passedOver = new Map<string, number>()
  let count = 0

  /** Those of other projects aren't, nor those that both servers know and that now live elsewhere. */
  const isOurs = Effect.fnUntraced(function* ({ aggregateID, seq, data }: SerializedEvent) {
    const [row] = yield* Effect.orDie(
      db<{ owner_id: string | null }>`SELECT owner_id FROM event_sequence WHERE aggregate_id = ${aggregateID}`
    )
    if (row !== undefined) return row.owner_id === workspaceID
    const info = isRecord(data) && isRecord(data["info"]) ? data["info"] : {}
    return seq === 0 && info["projectID"] === projectID
  })

  const take = Effect.fnUntraced(
    function* (event: SerializedEvent, ours: Set<string> = new Set()) {
      const { aggregateID, seq } = event
      count += 1
      if (!ours.has(aggregateID) && !(yield* isOurs(event))) return void passedOver.set(aggregateID, seq)
      ours.add(aggregateID)
      passedOver.delete(aggregateID)
      yield* events.replay(event, { publish: true, ownerID: workspaceID })
      // The other server may not know itself as a workspace.
      if (event.type.startsWith("session."))
        yield* db`UPDATE session SET workspace_id = ${workspaceID} WHERE id = ${aggregateID} AND workspace_id IS NOT ${workspaceID}`
      // Its number stays, for those who wait for it.
      if (event.type === sessionDeleted) yield* db`DELETE FROM event WHERE aggregate_id = ${aggregateID}`
    },
    joiningTransaction(db),
    Effect.orDie
  )

  /** The other server may have gone on from an earlier state, such as after a power cut. */
  const takeAnyway = (event: SerializedEvent) =>
    Effect.catchCause(take(event), (cause) =>
      Effect.flatMap(makeRoom(copy, event), (hasRoom) => (hasRoom ? take(event) : Effect.failCause(cause)))
    )

  /** Takes over what is new. What one conversation lacks is no reason to give up the others. */
  const takeHistory = Effect.fnUntraced(function* (target: RemoteTarget, doubtful?: string) {
    const rows = yield* Effect.orDie(db<{ id: string; seq: number }>`
      SELECT session.id, seq FROM session JOIN event_sequence ON aggregate_id = session.id
      WHERE workspace_id = ${workspaceID}`)
    const known = [...passedOver, ...rows.map(({ id, seq }) => [id, seq] as const)]
    const body = Object.fromEntries(known.filter(([id]) => id !== doubtful))
    const path = `/sync/history?${new URLSearchParams({ project: projectID })}`
    const answer = yield* askWell(target, { path, body }, "Workspace history HTTP failure: ")

    const refused = new Set<string>()
    const ours = new Set<string>()
    const takeEach = Effect.fnUntraced(function* (batch: readonly SerializedEvent[]) {
      for (const event of batch) {
        const { aggregateID } = event
        const taken = refused.has(aggregateID) ? Exit.void : yield* Effect.exit(takeAnyway(event))
        if (Exit.isSuccess(taken)) continue
        if (Cause.hasInterrupts(taken.cause)) return yield* taken
        refused.add(aggregateID)
        yield* Effect.logWarning("failed to replay stored event", { workspaceID, aggregateID }, taken.cause)
      }
    })
    const takeBatch = Effect.fnUntraced(function* (batch: readonly SerializedEvent[]) {
      if (refused.size > 0) return yield* takeEach(batch)
      // Most of the time goes into commits. A failure has undone the whole batch.
      const together = yield* Effect.exit(
        db.withTransaction(Effect.forEach(batch, (event) => take(event, ours), { discard: true }))
      )
      if (Exit.isFailure(together)) yield* takeEach(batch)
    })
    const history = Stream.fromAsyncIterable(readHistory(answer), (error) => error as Error)
    yield* Stream.runForEach(Stream.grouped(history, batchLength), takeBatch)
  })

  const catchUp = Effect.fn("Workspace.syncHistory")(takeHistory, (work) =>
    work.pipe(Effect.provideService(WorkspaceRef, workspaceID), oneAtATime.withPermit)
  )

  return {
    catchUp,
    /** An event that the other server has just told. */
    take: (event: SerializedEvent) => oneAtATime.withPermit(takeAnyway(event)),
    /** How many events have come so far. */
    count: () => count,
    /** Whether this server will never know more of the conversation. */
    isPassedOver: (aggregateID: string) => passedOver.has(aggregateID)
  }
}

const sessionDeleted = versionedType(Event.SessionDeleted.type, Event.SessionDeleted.durable.version)
