// Moves a conversation to another workspace of its project, optionally with the uncommitted changes.

import { Context, Effect, Layer, Schema } from "effect"
import type { Session as SessionRecord } from "#common/records/session.ts"
import type { Workspace } from "#common/records/workspace.ts"
import type { WorkspaceTarget } from "#server/config/plugin/hooks.ts"
import { isOfSecondRuntime } from "#server/history/session/second-runtime.ts"
import { Session } from "#server/history/session/session.ts"
import { Vcs } from "#server/project/vcs.ts"
import { askForText, type RemoteTarget } from "#server/project/workspace/remote.ts"
import { WorkspaceService } from "#server/project/workspace/workspace.ts"
import { Database } from "#server/runtime/database/database.ts"
import { parseWithAttachments } from "#server/runtime/event/attachment.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { contains } from "#server/runtime/file/path.ts"
import { InstanceStore } from "#server/runtime/instance/store.ts"
import { KeyedMutex } from "#server/runtime/keyed-mutex.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { LocationServiceMap } from "#server/runtime/location.ts"
import { SessionRunState } from "#server/session/run-state.ts"
import { makeWhileStopped } from "#server/session/while-stopped.ts"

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

class ChangesNotFoundError extends Schema.TaggedError<ChangesNotFoundError>()("ChangesNotFoundError", {
  directory: text
}) {
  override get message() {
    return `The changes can't be read, because this folder is missing or has lost its git repository: ${this.directory}`
  }
}

interface WarpInput {
  readonly sessionID: string
  /** Null for the project's own checkout. */
  readonly workspaceID: string | null
  /** Copies the changes of the workspace that the session leaves. They stay there too. */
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
      LocationServiceMap.node,
      Session.node,
      SessionRunState.node,
      Vcs.node,
      WorkspaceService.node
    ]
  })
}

/** The project's own checkout has no workspace. */
interface Place {
  readonly workspace: Workspace | undefined
  readonly target: WorkspaceTarget
}

const batchLength = 10

function* make() {
  const { db } = yield* Database
  const events = yield* EventV2Bridge
  const instances = yield* InstanceStore
  const sessions = yield* Session
  const vcs = yield* Vcs
  const workspaces = yield* WorkspaceService
  const whileStopped = yield* makeWhileStopped
  const mutex = KeyedMutex.makeUnsafe<string>()

  const placeOf = Effect.fnUntraced(function* (workspaceID: string) {
    const workspace = yield* workspaces.get(workspaceID)
    if (workspace === undefined) return yield* new WorkspaceNotFoundError({ workspaceID })
    return { workspace, target: yield* workspaces.target(workspace) } satisfies Place
  })

  /**
   * Returns where a session without a workspace works: in its own folder, unless that is part of the workspace that it
   * leaves.
   */
  const homeOf = Effect.fnUntraced(function* ({ directory, projectID }: SessionRecord, source: Place | undefined) {
    const home = (path: string) =>
      ({ workspace: undefined, target: { type: "local", directory: path } }) satisfies Place
    if (source?.workspace === undefined) return home(directory)
    const folders = yield* workspaces.folders(projectID)
    const isLeft = source.target.type === "local" && contains(source.target.directory, directory)
    const isStaying = !isLeft && folders.some((folder) => contains(folder, directory))
    return home(isStaying ? directory : (folders[0] ?? directory))
  })

  /** Stops the session on the other server, and fetches what was written there, unless that server can't be reached. */
  const stopRemote = Effect.fnUntraced(function* (sessionID: string, workspace: Workspace, target: RemoteTarget) {
    const stopAndFetch = Effect.andThen(
      askForText(target, { path: `/session/${sessionID}/abort`, body: {} }, "Session abort HTTP failure: "),
      workspaces.catchUp(workspace, target)
    )
    if (yield* workspaces.isSyncing(workspace)) return yield* stopAndFetch
    yield* Effect.logWarning("session warp final source sync failed", { workspaceID: workspace.id, sessionID })
  })

  const readChanges = Effect.fnUntraced(function* ({ target }: Place) {
    if (target.type === "remote") {
      return yield* askForText(target, { path: "/vcs/diff/raw" }, "Failed to read the changes: HTTP ")
    }
    const patch = yield* instances.provide(target, vcs.diffRaw())
    return patch ?? (yield* new ChangesNotFoundError(target))
  })

  /** Some changes may be there already, from an earlier move or an attempt that failed. */
  const applyChanges = ({ target }: Place, patch: string): Effect.Effect<unknown, Error> => {
    const body = { patch, skipApplied: true }
    return target.type === "local"
      ? instances.provide(target, vcs.apply(body))
      : askForText(target, { path: "/vcs/apply", body }, "Failed to apply the changes: HTTP ")
  }

  /** Sends the whole conversation to the other server, and makes it the owner. */
  const handOver = Effect.fnUntraced(function* (session: SessionRecord, workspace: Workspace, target: RemoteTarget) {
    const { id: sessionID, workspaceID: previous = null } = session
    const { id, directory } = workspace
    const failureMessage = (what: string) => `Failed to ${what} session ${sessionID} into workspace ${id}: HTTP `
    const setWorkspace = (workspaceID: string | null) =>
      Effect.orDie(db`UPDATE session SET workspace_id = ${workspaceID} WHERE id = ${sessionID}`)
    yield* events.followOwner(id)

    let lastSequence = -1
    /** Returns the next events. If there are none left, the other server becomes the owner in the same transaction. */
    const nextEvents = Effect.gen(function* () {
      const rows = yield* db<{ id: string; seq: number; type: string; data: string }>`
        SELECT id, seq, type, data FROM event WHERE aggregate_id = ${sessionID} AND seq > ${lastSequence}
        ORDER BY seq LIMIT ${batchLength}`
      if (rows.length > 0) return { rows }
      const owner = yield* events.claim(sessionID, id)
      // Stored without an event, because the other server's own event about this has the next sequence number.
      yield* setWorkspace(id)
      return { owner }
    }).pipe(db.withTransaction, Effect.orDie)

    while (true) {
      const { rows, owner } = yield* nextEvents
      if (rows === undefined) {
        const steal = askForText(target, { path: "/sync/steal", body: { sessionID } }, failureMessage("steal"))
        const giveBack = Effect.andThen(events.claim(sessionID, owner), setWorkspace(previous))
        return yield* Effect.onError(steal, () => Effect.orDie(db.withTransaction(giveBack)))
      }
      lastSequence = rows.at(-1)!.seq
      const batch = yield* Effect.forEach(rows, (row) =>
        Effect.map(Effect.orDie(parseWithAttachments(db, row.data)), (data) => ({
          ...row,
          aggregateID: sessionID,
          data
        }))
      )
      const body = { directory: directory ?? "", events: batch }
      yield* askForText(target, { path: "/sync/replay", body }, failureMessage("warp"))
    }
  })

  const warp = Effect.fn("SessionWarp.warp")(function* ({ sessionID, workspaceID, copyChanges }: WarpInput) {
    const session = yield* sessions.get(sessionID)
    const { workspaceID: previous, projectID } = session
    if ((previous ?? null) === workspaceID) return
    // A session can leave a workspace that no longer exists, unless its changes are wanted.
    const findSource = previous === undefined ? Effect.undefined : placeOf(previous)
    const leftPlace = yield* copyChanges ? findSource : Effect.orElseSucceed(findSource, () => undefined)
    const destination = workspaceID === null ? yield* homeOf(session, leftPlace) : yield* placeOf(workspaceID)
    const { workspace, target } = destination
    if (target.type === "remote") {
      const [first] = yield* Effect.orDie(db`SELECT 1 FROM event WHERE aggregate_id = ${sessionID} LIMIT 1`)
      if (first === undefined) return yield* new SessionEventsNotFoundError({ sessionID })
    }

    const move = Effect.gen(function* () {
      const patch = copyChanges && leftPlace !== undefined ? yield* readChanges(leftPlace) : ""
      if (patch !== "") yield* applyChanges(destination, patch)
      if (workspace !== undefined && target.type === "remote") return yield* handOver(session, workspace, target)
      const { directory } = target as { readonly directory: string }
      // The first runtime finds the folder by the workspace, the second only by the session.
      const hasOwnFolder = workspace === undefined || (yield* isOfSecondRuntime(db, sessionID))
      const newPlace = {
        sessionID,
        ...(workspace && { workspaceID: workspace.id }),
        ...(hasOwnFolder && { directory })
      }
      // From here on, events from the old place are ignored.
      yield* Effect.andThen(events.claim(sessionID, workspace?.id ?? projectID), sessions.setWorkspace(newPlace)).pipe(
        db.withTransaction
      )
    })

    if (leftPlace?.target.type === "remote") {
      yield* stopRemote(sessionID, leftPlace.workspace, leftPlace.target)
      yield* move
    } else {
      const place = leftPlace?.target ?? { directory: session.directory }
      yield* instances.provide(place, whileStopped(sessionID, move))
    }
    if (workspace !== undefined) yield* workspaces.isSyncing(workspace)
  })

  return SessionWarp.of({
    warp: (input) => mutex.withLock(input.sessionID)(warp(input))
  })
}
