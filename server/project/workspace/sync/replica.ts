// This server's copy of the conversations of a workspace that lives on another one.

import { Cause, Effect, Exit, Semaphore, Stream } from "effect"
import { type SqlClient } from "effect/sql"
import { Event, versionedType } from "#common/event.ts"
import { isRecord } from "#common/json.ts"
import { type Workspace } from "#common/workspace.ts"
import { askWell, type RemoteTarget } from "#server/project/workspace/remote.ts"
import { readHistory } from "#server/project/workspace/sync/history.ts"
import { type SerializedEvent } from "#server/runtime/event/envelope.ts"
import { type EventBus } from "#server/runtime/event/event.ts"
import { latestSequence } from "#server/runtime/event/stored.ts"
import { WorkspaceRef } from "#server/runtime/instance/instance.ts"

interface Surroundings {
  readonly db: SqlClient.SqlClient
  readonly events: EventBus
  /** Makes a conversation of this server's own out of a copy. */
  readonly keep: (sessionID: string) => Effect.Effect<void, Error>
}

export type Replica = ReturnType<typeof makeReplica>

export const makeReplica = ({ db, events, keep }: Surroundings, { id: workspaceID, projectID }: Workspace) => {
  const oneAtATime = Semaphore.makeUnsafe(1)
  /** The other server's conversations that are none of this workspace, with the last number that it has told of each. */
  const passedOver = new Map<string, number>()

  /** Those of other projects aren't, nor those that both servers know and that now live elsewhere. */
  const isOurs = Effect.fnUntraced(function* ({ aggregateID, seq, data }: SerializedEvent) {
    const [row] = yield* Effect.orDie(
      db<{ owner_id: string | null }>`SELECT owner_id FROM event_sequence WHERE aggregate_id = ${aggregateID}`
    )
    if (row !== undefined) return row.owner_id === workspaceID
    const info = isRecord(data) && isRecord(data["info"]) ? data["info"] : {}
    return seq === 0 && info["projectID"] === projectID
  })

  const take = Effect.fnUntraced(function* (event: SerializedEvent) {
    const { aggregateID, seq } = event
    if (!(yield* isOurs(event))) return void passedOver.set(aggregateID, seq)
    passedOver.delete(aggregateID)
    yield* events.replay(event, { publish: true, ownerID: workspaceID })
    if (event.type !== sessionDeleted) return
    // Its number stays, for those who wait for it.
    yield* Effect.orDie(db`DELETE FROM event WHERE aggregate_id = ${aggregateID}`)
  })

  /** Takes over what is new. Gives the first event of each conversation that can't go on so. */
  const takeHistory = Effect.fnUntraced(function* (target: RemoteTarget, doubtful: ReadonlySet<string>) {
    const rows = yield* Effect.orDie(db<{ id: string; seq: number }>`
      SELECT session.id, seq FROM session JOIN event_sequence ON aggregate_id = session.id
      WHERE workspace_id = ${workspaceID}`)
    const known = [...passedOver, ...rows.map(({ id, seq }) => [id, seq] as const)]
    const body = Object.fromEntries(known.filter(([id]) => !doubtful.has(id)))
    const answer = yield* askWell(target, { path: "/sync/history", body }, "Workspace history HTTP failure: ")

    const refused = new Map<string, SerializedEvent>()
    const history = Stream.fromAsyncIterable(readHistory(answer), (error) => error as Error)
    yield* Stream.runForEach(
      history,
      Effect.fnUntraced(function* ({ aggregate_id: aggregateID, ...rest }) {
        if (refused.has(aggregateID)) return
        const event = { ...rest, aggregateID }
        const taken = yield* Effect.exit(take(event))
        if (Exit.isSuccess(taken)) return
        if (Cause.hasInterrupts(taken.cause)) return yield* taken
        refused.set(aggregateID, event)
        yield* Effect.logWarning("failed to replay stored event", { workspaceID, aggregateID }, taken.cause)
      })
    )
    return [...refused.values()]
  })

  /**
   * The other server has gone on from an earlier state, such as after a power cut. Its conversation is the true one; what
   * only this one knows is kept as a conversation of its own.
   */
  const startOver = Effect.fnUntraced(function* ({ aggregateID, seq }: SerializedEvent) {
    const [said] = yield* Effect.orDie(db`
      SELECT 1 FROM event WHERE aggregate_id = ${aggregateID} AND seq >= ${seq} AND type <> ${sessionUpdated} LIMIT 1`)
    if (said !== undefined) yield* keep(aggregateID)
    yield* Effect.andThen(db`DELETE FROM session WHERE id = ${aggregateID}`, events.remove(aggregateID)).pipe(
      db.withTransaction,
      Effect.orDie
    )
  })

  /** What a conversation lacks is no reason to give up the others. */
  const catchUp = Effect.fn("Workspace.syncHistory")(
    function* (target: RemoteTarget, doubtful: ReadonlySet<string> = new Set()) {
      const differing = yield* Effect.filter(yield* takeHistory(target, doubtful), ({ aggregateID, seq }) =>
        Effect.map(latestSequence(db, aggregateID), (latest) => seq <= latest)
      )
      if (differing.length === 0) return
      yield* Effect.forEach(differing, startOver, { discard: true })
      yield* takeHistory(target, new Set())
    },
    (work) => work.pipe(Effect.provideService(WorkspaceRef, workspaceID), oneAtATime.withPermit)
  )

  return {
    catchUp,
    /** An event that the other server has just told. */
    take: (event: SerializedEvent) => oneAtATime.withPermit(take(event)),
    /** Whether this server will never know more of the conversation. */
    isPassedOver: (aggregateID: string) => passedOver.has(aggregateID)
  }
}

const sessionDeleted = versionedType(Event.SessionDeleted.type, Event.SessionDeleted.durable.version)
const sessionUpdated = versionedType(Event.SessionUpdated.type, Event.SessionUpdated.durable.version)
