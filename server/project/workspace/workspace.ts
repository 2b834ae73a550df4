// The workspaces of a project, in which its conversations can live: its own checkout, a worktree, or another agent
// server.

import { Clock, Context, Effect, Layer, type Stream } from "effect"
import { generateID } from "#common/identifier.ts"
import type { ConnectionStatus, Workspace, WorkspaceCreateInput } from "#common/records/workspace.ts"
import { Auth } from "#server/config/auth.ts"
import type { WorkspaceTarget } from "#server/config/plugin/hooks.ts"
import { Trust } from "#server/config/trust/trust.ts"
import { isOfSecondRuntime } from "#server/history/session/second-runtime.ts"
import { Session } from "#server/history/session/session.ts"
import { Slug } from "#server/history/session/slug.ts"
import { globalID, readProject } from "#server/project/identity/table.ts"
import { WorkspaceAdapters } from "#server/project/workspace/adapter.ts"
import { makeConnections } from "#server/project/workspace/connections.ts"
import type { RemoteTarget } from "#server/project/workspace/remote.ts"
import { type KnownEvents, unknownEvents } from "#server/project/workspace/sync/history.ts"
import { type Delivery, receiveEvents } from "#server/project/workspace/sync/receive.ts"
import type { SyncState } from "#server/project/workspace/sync/wait.ts"
import { workspaceTable } from "#server/project/workspace/table.ts"
import { Database } from "#server/runtime/database/database.ts"
import type { NotFoundError } from "#server/runtime/error/not-found.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { InstanceRef, projectRoot } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"

interface Theft {
  readonly sessionID: string
  readonly workspaceID: string
  /** The session's folder on this server. */
  readonly directory: string
}

export class WorkspaceService extends Context.Service<
  WorkspaceService,
  {
    readonly list: (projectID: string) => Effect.Effect<readonly Workspace[]>
    readonly get: (workspaceID: string) => Effect.Effect<Workspace | undefined>
    /** Creates a workspace, and waits until it is connected or has failed. */
    readonly create: (input: WorkspaceCreateInput & { readonly projectID: string }) => Effect.Effect<Workspace, Error>
    /** Registers workspaces that the adapters have found. */
    readonly syncList: (projectID: string) => Effect.Effect<void, Error>
    /** Deletes a workspace and its sessions. */
    readonly remove: (workspaceID: string) => Effect.Effect<Workspace | undefined>
    readonly status: () => readonly ConnectionStatus[]

    /** Returns the events that another server doesn't know yet, as JSON. */
    readonly history: (known: KnownEvents, projectID?: string) => Stream.Stream<string>
    readonly receive: (delivery: Delivery) => Effect.Effect<void>
    /** Moves a received conversation to this server. */
    readonly steal: (theft: Theft) => Effect.Effect<void, NotFoundError>

    /** The project's working trees on this computer, the main one first. */
    readonly folders: (projectID: string) => Effect.Effect<readonly string[]>
    /** Makes this server the owner of its copy of a conversation, so that it can change it. */
    readonly takeOwnership: (sessionID: string) => Effect.Effect<void>
    readonly target: (workspace: Workspace) => Effect.Effect<WorkspaceTarget, Error>
    /** Connects to the project's workspaces that have sessions. */
    readonly startWorkspaceSyncing: (projectID: string) => Effect.Effect<void>
    /** Whether this server's copy of the workspace's conversations is up to date. Tries to connect if not. */
    readonly isSyncing: (workspace: Workspace) => Effect.Effect<boolean>
    /** Fetches the events that the workspace's server has and this one lacks. */
    readonly catchUp: (workspace: Workspace, target: RemoteTarget) => Effect.Effect<void, Error>
    /** Waits until this server has received all events up to a given state of another server. */
    readonly waitForSync: (workspace: Workspace, state: SyncState) => Effect.Effect<void, Error>
  }
>()("@kestrune/Workspace") {
  static readonly layer = Layer.effect(WorkspaceService, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: WorkspaceService,
    layer: WorkspaceService.layer,
    dependencies: [
      Auth.node,
      Database.node,
      EventV2Bridge.node,
      RuntimeFlags.node,
      Session.node,
      Trust.node,
      WorkspaceAdapters.node
    ]
  })
}

function* make() {
  const adapters = yield* WorkspaceAdapters
  const credentials = yield* Auth
  const { db } = yield* Database
  const events = yield* EventV2Bridge
  const { experimentalWorkspaces: areWorkspacesEnabled } = yield* RuntimeFlags
  const sessions = yield* Session
  const table = workspaceTable(db)
  const trust = yield* Trust

  const adapterOf = Effect.fnUntraced(function* ({ projectID, type }: Pick<Workspace, "projectID" | "type">) {
    const { instance, byType } = yield* adapters.of(projectID)
    const adapter = byType.get(type)
    if (adapter === undefined) return yield* Effect.fail(new Error(`Unknown workspace type: ${type}`))
    return { instance, adapter }
  })
  const target = Effect.fn("Workspace.target")(function* (workspace: Workspace) {
    const { adapter } = yield* adapterOf(workspace)
    return yield* callAdapter(() => adapter.target(workspace))
  })

  const keepCopy = Effect.fnUntraced(function* ({ projectID }: Workspace, sessionID: string) {
    const { instance } = yield* adapters.of(projectID)
    const copy = yield* Effect.provideService(sessions.fork({ sessionID }), InstanceRef, instance)
    yield* sessions.setWorkspace({ sessionID: copy.id })
  })
  const connections = yield* makeConnections({ db, events, areWorkspacesEnabled, target, keepCopy })
  const { connect, startSync, stopSync, isSyncing, catchUp, waitForSync } = connections

  const create = Effect.fn("Workspace.create")(function* (
    input: WorkspaceCreateInput & { readonly projectID: string }
  ) {
    if (!areWorkspacesEnabled)
      return yield* Effect.fail(new Error("Workspaces are switched off (KESTRUNE_EXPERIMENTAL_WORKSPACES)"))
    const { id = generateID("workspace"), type, branch = null, extra = null, projectID } = input
    const { instance, adapter } = yield* adapterOf({ projectID, type })
    const candidate = { id, type, branch, extra, name: Slug.create(), directory: null }
    const configured = yield* callAdapter(() => adapter.configure(candidate, instance))
    const workspace = { ...candidate, ...configured, id, projectID, timeUsed: yield* Clock.currentTimeMillis }
    yield* table.insert(workspace)

    const environment = {
      KESTRUNE_AUTH_CONTENT: JSON.stringify(yield* credentials.all()),
      KESTRUNE_WORKSPACE_ID: id,
      KESTRUNE_EXPERIMENTAL_WORKSPACES: "true",
      // The workspace's server opens the same project, and can't ask the user again.
      KESTRUNE_PROJECT_TRUST: (yield* trust.isTrusted(projectRoot(instance)))
        ? "trust"
        : process.env["KESTRUNE_PROJECT_TRUST"],
      OTEL_EXPORTER_OTLP_HEADERS: process.env["OTEL_EXPORTER_OTLP_HEADERS"],
      OTEL_EXPORTER_OTLP_ENDPOINT: process.env["OTEL_EXPORTER_OTLP_ENDPOINT"],
      OTEL_RESOURCE_ATTRIBUTES: process.env["OTEL_RESOURCE_ATTRIBUTES"]
    }
    yield* callAdapter(() => adapter.create(workspace, environment, undefined, instance))
    yield* connect(workspace)
    return workspace
  })

  const syncList = Effect.fn("Workspace.syncList")(function* (projectID: string) {
    const { instance, byType } = yield* adapters.of(projectID)
    const knownNames = new Set((yield* table.list(projectID)).map(({ name }) => name))
    const found = yield* Effect.forEach(
      byType,
      ([type, adapter]) =>
        Effect.catch(
          callAdapter(() => adapter.list(instance)),
          (error) => Effect.as(Effect.logWarning("workspace adapter list failed", { type, error: error.message }), [])
        ),
      { concurrency: "unbounded" }
    )
    for (const { extra = null, ...item } of found.flat()) {
      if (knownNames.has(item.name)) continue
      knownNames.add(item.name)
      const workspace = { id: generateID("workspace"), ...item, extra, timeUsed: yield* Clock.currentTimeMillis }
      yield* table.insert(workspace)
      yield* startSync(workspace)
    }
  })

  const remove = Effect.fn("Workspace.remove")(function* (workspaceID: string) {
    // Otherwise, an event that arrives meanwhile could restore a deleted conversation.
    yield* stopSync(workspaceID)
    const workspaceSessions = yield* table.sessions(workspaceID)
    const roots = workspaceSessions.filter(({ parent_id }) => !workspaceSessions.some(({ id }) => id === parent_id))
    // The events belong to the workspace's server. Claiming them allows this server to delete them.
    yield* Effect.forEach(workspaceSessions, ({ id }) => events.claim(id, undefined), { discard: true })
    // Deleting a session also deletes its child sessions.
    yield* Effect.forEach(roots, ({ id }) => Effect.ignore(sessions.remove(id)), { discard: true })
    const workspace = yield* table.get(workspaceID)
    if (workspace === undefined) return undefined
    yield* Effect.catch(
      Effect.flatMap(adapterOf(workspace), ({ adapter, instance }) =>
        callAdapter(() => adapter.remove(workspace, instance))
      ),
      ({ message }) =>
        Effect.logWarning("adapter not available when removing workspace", { type: workspace.type, error: message })
    )
    yield* table.remove(workspaceID)
    connections.forget(workspaceID)
    return workspace
  })

  return WorkspaceService.of({
    list: table.list,
    get: table.get,
    create,
    syncList,
    remove,
    status: connections.status,
    history: (known, projectID) => unknownEvents(db, known, projectID),
    steal: Effect.fn("Workspace.steal")(function* ({ directory, ...session }) {
      // The first runtime finds the folder through the workspace, the second one only through the session.
      const isSecond = yield* isOfSecondRuntime(db, session.sessionID)
      yield* sessions.setWorkspace({ ...session, ...(isSecond && { directory }) })
    }),
    receive: (delivery) =>
      receiveEvents({ db, events, keepCopy: (sessionID) => Effect.asVoid(sessions.fork({ sessionID })) }, delivery),
    folders: (projectID) =>
      Effect.map(Effect.orDie(readProject(db, projectID)), (project) =>
        project === undefined || projectID === globalID ? [] : [project.worktree, ...project.sandboxes]
      ),
    takeOwnership: (sessionID) => Effect.asVoid(events.claim(sessionID, undefined)),
    target,
    startWorkspaceSyncing: Effect.fn("Workspace.startSyncing")(function* (projectID) {
      yield* Effect.forEach(yield* table.inUse(projectID), startSync, { discard: true })
    }),
    isSyncing,
    catchUp,
    waitForSync
  })
}

/** Adapters are plugin code, and may throw any value. */
const callAdapter = <A>(work: () => A | Promise<A>) =>
  Effect.tryPromise({ try: async () => work(), catch: (error) => new Error(errorMessage(error), { cause: error }) })
