// The connections to the servers of workspaces.

import { Effect, FiberMap } from "effect"
import type { Workspace } from "#common/workspace.ts"
import type { WorkspaceTarget } from "#server/config/plugin/hooks.ts"
import type { RemoteTarget } from "#server/project/workspace/remote.ts"
import { makeStatuses } from "#server/project/workspace/status.ts"
import { syncWorkspaceLoop } from "#server/project/workspace/sync/loop.ts"
import { makeReplica, type Replica } from "#server/project/workspace/sync/replica.ts"
import type { ReplicaContext } from "#server/project/workspace/sync/resolve-conflict.ts"
import { type SyncState, waitUntil, waitUntilSynced } from "#server/project/workspace/sync/wait.ts"
import { isDirectory } from "#server/runtime/file/file-util.ts"

interface Surroundings extends Pick<ReplicaContext, "db" | "events"> {
  /** Whether workspaces are enabled. */
  readonly isOn: boolean
  readonly target: (workspace: Workspace) => Effect.Effect<WorkspaceTarget, Error>
  readonly keep: (workspace: Workspace, sessionID: string) => Effect.Effect<void, Error>
}

const syncTimeoutMs = 5000

export const makeConnections = Effect.fnUntraced(function* ({ db, events, isOn, target, keep }: Surroundings) {
  const statuses = makeStatuses()
  const syncing = yield* FiberMap.make<string>()
  const replicas = new Map<string, Replica>()

  const replicaOf = (workspace: Workspace) => {
    const { id } = workspace
    const replica =
      replicas.get(id) ?? makeReplica({ db, events, keep: (sessionID) => keep(workspace, sessionID) }, workspace)
    replicas.set(id, replica)
    return replica
  }

  const startSync = Effect.fn("Workspace.startSync")(function* (workspace: Workspace) {
    const { id } = workspace
    if (!isOn) return
    const found = yield* Effect.result(target(workspace))
    if (found._tag === "Failure") {
      statuses.set(id, "error")
      return yield* Effect.logWarning("workspace target failed", { workspaceID: id, error: found.failure.message })
    }
    const place = found.success
    if (place.type === "local") {
      const exists = yield* Effect.promise(() => isDirectory(place.directory))
      return statuses.set(id, exists ? "connected" : "error")
    }
    if (FiberMap.hasUnsafe(syncing, id) && statuses.of(id) !== "error") return
    statuses.set(id, "disconnected")
    yield* events.followOwner(id)
    const loop = syncWorkspaceLoop({ replica: replicaOf(workspace), statuses }, workspace, place).pipe(
      Effect.scoped,
      Effect.catchCause((cause) => {
        statuses.set(id, "error")
        return Effect.logError("workspace listener failed", { workspaceID: id }, cause)
      })
    )
    yield* FiberMap.run(syncing, id, loop)
  })

  /** Waits until the workspace is connected or has failed. Fails if no events arrive for too long. */
  const connect = Effect.fnUntraced(function* (workspace: Workspace) {
    const { id } = workspace
    yield* startSync(workspace)
    const isSettled = Effect.sync(() => ["connected", "error"].includes(statuses.of(id) ?? ""))
    let count: number | undefined
    const hasMore = () => {
      const before = count
      count = replicas.get(id)?.count()
      return count !== before
    }
    hasMore()
    // A long history takes longer than the timeout, so this waits again as long as events arrive.
    yield* Effect.retry(
      waitUntil(isSettled, (event) => event.workspace === id, syncTimeoutMs),
      { while: hasMore }
    )
  })

  const isSyncing = Effect.fnUntraced(function* (workspace: Workspace) {
    const { id } = workspace
    if (!isOn || statuses.of(id) === "connected") return isOn
    // If the loop is pausing before its next attempt, restart it and connect at once.
    if (statuses.of(id) === "disconnected") yield* FiberMap.remove(syncing, id)
    yield* Effect.ignore(connect(workspace))
    return statuses.of(id) === "connected"
  })

  return {
    startSync,
    connect,
    isSyncing,
    status: statuses.all,
    stopSync: (workspaceID: string) => FiberMap.remove(syncing, workspaceID),
    forget: (workspaceID: string) => {
      statuses.forget(workspaceID)
      replicas.delete(workspaceID)
    },
    catchUp: (workspace: Workspace, target: RemoteTarget) => replicaOf(workspace).catchUp(target),
    waitForSync: (workspace: Workspace, state: SyncState) =>
      waitUntilSynced(db, {
        workspaceID: workspace.id,
        replica: replicaOf(workspace),
        state,
        timeoutMs: syncTimeoutMs
      })
  }
})
