// The connections to the servers of workspaces.

import { Effect, FiberMap } from "effect"
import type { Workspace } from "#common/records/workspace.ts"
import type { WorkspaceTarget } from "#server/config/plugin/hooks.ts"
import type { RemoteTarget } from "#server/project/workspace/remote.ts"
import { makeStatuses } from "#server/project/workspace/status.ts"
import { syncWorkspaceLoop } from "#server/project/workspace/sync/loop.ts"
import { makeReplica, type Replica } from "#server/project/workspace/sync/replica.ts"
import type { ReplicaContext } from "#server/project/workspace/sync/resolve-conflict.ts"
import { type SyncState, waitUntil, waitUntilSynced } from "#server/project/workspace/sync/wait.ts"
import { isDirectory } from "#server/runtime/file/file-util.ts"

interface ConnectionContext extends Pick<ReplicaContext, "db" | "events"> {
  /** Whether workspaces are enabled. */
  readonly areWorkspacesEnabled: boolean
  readonly target: (workspace: Workspace) => Effect.Effect<WorkspaceTarget, Error>
  readonly keepCopy: (workspace: Workspace, sessionID: string) => Effect.Effect<void, Error>
}

/**
 * Limits both the waits in connect, which may repeat, and the one in waitForSync.
 */
const syncTimeoutMs = 5000

/**
 * Keeps a status, a sync loop and a replica per workspace, all under the workspace's ID. The loops
 * belong to the scope in which this runs, and closing it interrupts them.
 */
export const makeConnections = Effect.fnUntraced(function* ({
  db,
  events,
  areWorkspacesEnabled,
  target,
  keepCopy
}: ConnectionContext) {
  const statuses = makeStatuses()
  const syncLoops = yield* FiberMap.make<string>()
  const replicas = new Map<string, Replica>()

  // The sync loop, catchUp and waitForSync must share one replica, and connect reads its count to
  // see progress. The replica keeps the workspace record of the first call until forget drops it.
  const replicaOf = (workspace: Workspace) => {
    const { id } = workspace
    const replica =
      replicas.get(id) ??
      makeReplica({ db, events, keepCopy: (sessionID) => keepCopy(workspace, sessionID) }, workspace)
    replicas.set(id, replica)
    return replica
  }

  const startSync = Effect.fn("Workspace.startSync")(function* (workspace: Workspace) {
    const { id } = workspace
    if (!areWorkspacesEnabled) return
    // A failing target becomes the status "error" and a warning, so callers of startSync don't see
    // it as a failure.
    const found = yield* Effect.result(target(workspace))
    if (found._tag === "Failure") {
      statuses.set(id, "error")
      return yield* Effect.logWarning("workspace target failed", { workspaceID: id, error: found.failure.message })
    }
    const resolvedTarget = found.success
    // A local workspace needs no loop. Its status depends only on whether the directory exists,
    // and is checked again on each call.
    if (resolvedTarget.type === "local") {
      const exists = yield* Effect.promise(() => isDirectory(resolvedTarget.directory))
      return statuses.set(id, exists ? "connected" : "error")
    }
    // After a failed attempt the loop may sleep for up to two minutes. With the status "error" it
    // is therefore replaced by a new one, which connects at once.
    if (FiberMap.hasUnsafe(syncLoops, id) && statuses.of(id) !== "error") return
    // Clears an earlier "error", which connect would otherwise take for the result of the new
    // attempt.
    statuses.set(id, "disconnected")
    yield* events.followOwner(id)
    const loop = syncWorkspaceLoop({ replica: replicaOf(workspace), statuses }, workspace, resolvedTarget).pipe(
      Effect.scoped,
      Effect.catchCause((cause) => {
        statuses.set(id, "error")
        return Effect.logError("workspace listener failed", { workspaceID: id }, cause)
      })
    )
    yield* FiberMap.run(syncLoops, id, loop)
  })

  /** Waits until the workspace is connected or has failed. Fails if no events arrive for too long. */
  const connect = Effect.fnUntraced(function* (workspace: Workspace) {
    const { id } = workspace
    yield* startSync(workspace)
    const isSettled = Effect.sync(() => ["connected", "error"].includes(statuses.of(id) ?? ""))
    const countEvents = () => replicas.get(id)?.count()
    let lastCount = countEvents()
    const waitForEnd = waitUntil(isSettled, (event) => event.workspace === id, syncTimeoutMs)
    // A long history takes longer than the timeout, so this waits again as long as events arrive.
    yield* Effect.retry(waitForEnd, {
      while: () => {
        // If the count is 0 at first and 40 at both the first and the second timeout, the wait is
        // repeated once and then fails, after about ten seconds.
        const before = lastCount
        lastCount = countEvents()
        return lastCount !== before
      }
    })
  })

  const isSyncing = Effect.fnUntraced(function* (workspace: Workspace) {
    const { id } = workspace
    if (!areWorkspacesEnabled || statuses.of(id) === "connected") return areWorkspacesEnabled
    // If the loop is pausing before its next attempt, restart it and connect at once.
    if (statuses.of(id) === "disconnected") yield* FiberMap.remove(syncLoops, id)
    // A failed wait is ignored because the status read afterwards gives the answer. A loop that is
    // still "connecting" keeps running, and this only waits for it.
    yield* Effect.ignore(connect(workspace))
    return statuses.of(id) === "connected"
  })

  return {
    startSync,
    connect,
    isSyncing,
    status: statuses.all,
    // Call this before forget: a loop that still runs would enter its status again.
    stopSync: (workspaceID: string) => FiberMap.remove(syncLoops, workspaceID),
    forget: (workspaceID: string) => {
      statuses.forget(workspaceID)
      replicas.delete(workspaceID)
    },
    // Works without a running loop and leaves the status as it is.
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
