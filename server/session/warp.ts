// Moves a conversation to another workspace of its project, with the changes of the place that it leaves if that is wished.

import { Context, Effect, Layer, Schema } from "effect"
import { type Session as SessionRecord } from "#common/session.ts"
import { type Workspace } from "#common/workspace.ts"
import { type WorkspaceTarget } from "#server/config/plugin/workspace-hook.ts"
import { Session } from "#server/history/session/session.ts"
import { Vcs } from "#server/project/vcs.ts"
import { askForText, type RemoteTarget } from "#server/project/workspace/remote.ts"
import { syncHistory } from "#server/project/workspace/sync/history.ts"
import { WorkspaceService } from "#server/project/workspace/workspace.ts"
import { Database } from "#server/runtime/database/database.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { InstanceStore } from "#server/runtime/instance/store.ts"
import { KeyedMutex } from "#server/runtime/keyed-mutex.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { SessionRunState } from "#server/session/run-state.ts"

const text = Schema.String

export class WorkspaceNotFoundError extends Schema.TaggedError<WorkspaceNotFoundError>()("WorkspaceNotFoundError", {
  workspaceID: text
}) {
  override get message() {
    return `Workspace not found: ${this.workspaceID}`
  }
}

class SessionEventsNotFoundError extends Schema.TaggedError<SessionEventsNotFoundError>()(
  "SessionEventsNotFoundError",
  { sessionID: text }
) {
  override get message() {
    return `No events found for session: ${this.sessionID}`
  }
}

interface WarpInput {
  readonly sessionID: string
  /** Nothing for the project's own checkout. */
  readonly workspaceID: string | null
  /** Those of a workspace that the session leaves; they stay there too. */
  readonly copyChanges?: boolean
}

export class SessionWarp extends Context.Service<
  SessionWarp,
  {
    /** A failure leaves the session where it was. */
    readonly warp: (input: WarpInput) => Effect.Effect<void, Error>
  }
>()("@kestrune/SessionWarp") {
  static readonly layer = Layer.effect(SessionWarp, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: SessionWarp,
    layer: SessionWarp.layer,
    dependencies: [
      Database.node,
      EventV2Bridge.node,
      InstanceStore.node,
      Session.node,
      SessionRunState.node,
      Vcs.node,
      WorkspaceService.node
    ]
  })
}

/** The project's own checkout has no workspace, and is the folder of the session. */
interface Place {
  readonly workspace: Workspace | undefined
  readonly target: WorkspaceTarget
}

const batchLength = 10

function* make() {
  const { db } = yield* Database
  const events = yield* EventV2Bridge
  const instances = yield* InstanceStore
  const runs = yield* SessionRunState
  const sessions = yield* Session
  const vcs = yield* Vcs
  const workspaces = yield* WorkspaceService
  const mutex = KeyedMutex.makeUnsafe<string>()

  const placeOf = Effect.fnUntraced(function* ({ directory }: SessionRecord, workspaceID: string | null | undefined) {
    if (!workspaceID) return { workspace: undefined, target: { type: "local", directory } } satisfies Place
    const workspace = yield* workspaces.get(workspaceID)
    if (workspace === undefined) return yield* new WorkspaceNotFoundError({ workspaceID })
    return { workspace, target: yield* workspaces.target(workspace) } satisfies Place
  })

  /** Nothing may be written there any more. What was written comes along. */
  const stop = Effect.fnUntraced(function* (sessionID: string, { workspace, target }: Place) {
    if (target.type === "local") return yield* instances.provide(target, runs.cancel(sessionID))
    const last = Effect.andThen(
      askForText(target, { path: `/session/${sessionID}/abort`, body: {} }, "Session abort HTTP failure: "),
      syncHistory({ db, events }, workspace!, target)
    )
    yield* Effect.catchCause(last, (cause) =>
      Effect.logWarning("session warp final source sync failed", { workspaceID: workspace!.id, sessionID }, cause)
    )
  })

  const readChanges = ({ target }: Place): Effect.Effect<string, Error> =>
    target.type === "local"
      ? instances.provide(target, vcs.diffRaw())
      : askForText(target, { path: "/vcs/diff/raw" }, "Failed to read the changes: HTTP ")

  const applyChanges = ({ target }: Place, patch: string): Effect.Effect<unknown, Error> =>
    target.type === "local"
      ? instances.provide(target, vcs.apply({ patch }))
      : askForText(target, { path: "/vcs/apply", body: { patch } }, "Failed to apply the changes: HTTP ")

  /** Gives the other server the whole conversation, and makes it its own. */
  const handOver = Effect.fnUntraced(function* (sessionID: string, workspace: Workspace, target: RemoteTarget) {
    const { id, directory } = workspace
    const told = (what: string) => `Failed to ${what} session ${sessionID} into workspace ${id}: HTTP `
    for (let after = -1; ;) {
      const rows = yield* Effect.orDie(db<{ id: string; seq: number; type: string; data: string }>`
        SELECT id, seq, type, data FROM event WHERE aggregate_id = ${sessionID} AND seq > ${after}
        ORDER BY seq LIMIT ${batchLength}`)
      const last = rows.at(-1)
      if (last === undefined) break
      after = last.seq
      const batch = rows.map(({ data, ...event }) => ({ ...event, aggregateID: sessionID, data: JSON.parse(data) }))
      yield* askForText(
        target,
        { path: "/sync/replay", body: { directory: directory ?? "", events: batch } },
        told("warp")
      )
    }
    yield* askForText(target, { path: "/sync/steal", body: { sessionID } }, told("steal"))
    // Its own event about this comes back from there. One of ours would have the same number.
    yield* Effect.orDie(db`UPDATE session SET workspace_id = ${id} WHERE id = ${sessionID}`)
  })

  const warp = Effect.fn("SessionWarp.warp")(function* ({ sessionID, workspaceID, copyChanges }: WarpInput) {
    const session = yield* sessions.get(sessionID)
    if ((session.workspaceID ?? null) === workspaceID) return
    const destination = yield* placeOf(session, workspaceID)
    // A workspace that is gone can't be asked for anything, and must not keep its sessions.
    const source = yield* Effect.orElseSucceed(placeOf(session, session.workspaceID), () => undefined)
    const { workspace, target } = destination
    if (target.type === "remote") {
      const [first] = yield* Effect.orDie(db`SELECT 1 FROM event WHERE aggregate_id = ${sessionID} LIMIT 1`)
      if (first === undefined) return yield* new SessionEventsNotFoundError({ sessionID })
    }

    if (source !== undefined) yield* stop(sessionID, source)
    const patch = copyChanges && source?.workspace ? yield* readChanges(source) : ""
    if (patch !== "") yield* applyChanges(destination, patch)

    // From here on, what the old place still tells of the session is passed over.
    const owner = yield* events.claim(sessionID, workspace?.id ?? session.projectID)
    const move =
      workspace !== undefined && target.type === "remote"
        ? handOver(sessionID, workspace, target)
        : sessions.setWorkspace({ sessionID, ...(workspace && { workspaceID: workspace.id }) })
    yield* Effect.onError(move, () => events.claim(sessionID, owner))
  })

  return SessionWarp.of({
    warp: (input) => mutex.withLock(input.sessionID)(warp(input))
  })
}
