// The local copy of a server's data: its settings, sessions and directories, updated by events.

import type { QueryClient } from "@tanstack/solid-query"
import { onCleanup } from "solid-js"
import { unwrap } from "solid-js/store"
import type { ConfigPatch } from "#common/records/config/patch.ts"
import type { McpStatus } from "#common/records/mcp.ts"
import type { ProjectUpdate } from "#common/records/project.ts"
import { pathKey } from "#renderer/kit/path-key.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { createDirSyncContext, type DirectorySync } from "#renderer/sync/directory/directory-sync.ts"
import { createDirectory, type Directory } from "#renderer/sync/directory/directory.ts"
import { createNotices } from "#renderer/sync/directory/notices.ts"
import type { DirectoryServices } from "#renderer/sync/directory/services.ts"
import { createDirectoryStores } from "#renderer/sync/directory/stores.ts"
import { createDispatcher } from "#renderer/sync/mirror/dispatch.ts"
import { createGapWatch } from "#renderer/sync/mirror/gap.ts"
import { createHomeSessionIndexCache } from "#renderer/sync/mirror/home.ts"
import { createRefreshQueue } from "#renderer/sync/mirror/refresh-queue.ts"
import { createServerData } from "#renderer/sync/mirror/server-data.ts"
import { createServerReader } from "#renderer/sync/read/generation.ts"
import { makeQueryOptionsApi } from "#renderer/sync/read/queries.ts"
import { readHomeSessions } from "#renderer/sync/read/session-lists.ts"
import type { ServerSDK } from "#renderer/sync/server/sdk.ts"
import { createServerSession } from "#renderer/sync/session/session-store.ts"

export type ServerSync = ReturnType<typeof createServerSyncContext>

interface ChildOptions {
  /** With false, the directory is not loaded. True by default. */
  bootstrap?: boolean
  /** Also loads MCP servers and commands. */
  mcp?: boolean
  /** The directory is loaded in advance, and isn't visible yet. */
  ahead?: boolean
}

/** Stops with the reactive owner. */
export function createServerSyncContext(sdk: ServerSDK, queryClient: QueryClient) {
  const { scope } = sdk
  const gaps = createGapWatch(sdk.protocol)
  const reader = createServerReader(sdk, gaps.waitForStream, () => session)
  const queryOptions = makeQueryOptionsApi(scope, reader)
  const session = createServerSession(reader)
  const notices = createNotices(useLanguage().t, scope, {
    isStreamLost: () => sdk.streamStatus() === "lost",
    reload() {
      queue.refresh()
      for (const directory of stores.all()) if (directory.isActive()) queue.push(directory.key)
    }
  })
  const shared = { scope, reader, session, queryClient, queryOptions, notices }

  const server = createServerData(shared)
  const homeSessions = createHomeSessionIndexCache((signal) => readHomeSessions(sdk, gaps.waitForStream, signal))
  const stores = createDirectoryStores((key, withoutEviction) => createDirectory(key, services, withoutEviction))
  const findDirectory = (key: string) => stores.all().find((directory) => directory.key === key)
  const queue = createRefreshQueue({ server: server.load, directory: async (key) => findDirectory(key)?.reload() })
  const dispatcher = createDispatcher({
    session,
    reader,
    server,
    queue,
    gaps,
    refreshProviders,
    home: homeSessions,
    directories: stores.all
  })
  const services: DirectoryServices = {
    ...shared,
    onProject: server.addProject,
    refreshActivity: dispatcher.refreshActivity,
    queueReload: queue.push
  }

  const stopListening = sdk.event.listen(({ name, details }) => dispatcher.dispatch(name, details))
  queue.refresh()
  dispatcher.findActivity()
  onCleanup(() => {
    stopListening()
    queue.dispose()
    void queryClient.cancelQueries({ queryKey: [scope] })
    stores.dispose()
    session.dispose()
  })

  function openDirectory(directory: Directory, { bootstrap = true, mcp = false, ahead = false }: ChildOptions = {}) {
    if (mcp) directory.enableMcp()
    if (bootstrap && directory.key) directory.activate(ahead)
    return directory
  }

  const views = new WeakMap<Directory, DirectorySync>()

  function ensureDirSyncContext(path: string, { ahead = false } = {}) {
    const directory = openDirectory(stores.child(path), { mcp: true, ahead })
    const view =
      views.get(directory) ??
      createDirSyncContext(directory, {
        sdk,
        session,
        projects: () => server.data.project,
        applySessionUpdate: dispatcher.dispatchUpdate,
        toggleMcp: (name) => toggleMcp(sdk, directory, name)
      })
    views.set(directory, view)
    return view
  }

  const activeStores = () => stores.all().filter((directory) => directory.isActive())

  async function refreshProviders() {
    await Promise.all([server.loadProviders(), ...activeStores().map((directory) => directory.loader.loadProviders())])
  }

  /** Afterwards, the server restarts its instances and sends an event, which reloads the directories. */
  async function updateConfig(config: ConfigPatch) {
    await sdk.client.global.config.update({ config })
    await server.loadConfig()
  }

  /** Prevents reloads during the change. They would start an instance that keeps files of the worktree open. */
  const changeWorktree = <Result>(path: string, change: "remove" | "reset", work: () => Promise<Result>) =>
    queue.suspend(pathKey(path), async () => {
      const result = await work()
      if (change === "remove") findDirectory(pathKey(path))?.deactivate()
      return result
    })

  return {
    data: server.data,
    update: server.update,
    /** Whether the data of the server was loaded. Also true if that has partly failed. */
    get ready() {
      return server.ready()
    },
    session,
    /** Whether the running sessions of all directories were loaded. */
    isActivityKnown: dispatcher.isActivityKnown,
    homeSessions,
    queryOptions,
    /** Returns a directory's `[store, update]`, which stay valid until the reactive owner of the caller is disposed. */
    child: (directory: string, options?: ChildOptions) => openDirectory(stores.child(directory), options).state,
    /** The same for event handlers. The result may be evicted later, so call this again after an `await`. */
    peek: (directory: string, options?: ChildOptions) => openDirectory(stores.peek(directory), options).state,
    sessionTree: (directory: string) => stores.child(directory).tree(),
    ensureDirSyncContext,
    project: {
      /** Never rejects. Failures are shown to the user. */
      loadSessions: (directory: string, options?: { limit?: number }) =>
        stores.peek(directory).loadSessions(options?.limit),
      meta: (directory: string, patch: ProjectUpdate) => stores.peek(directory).settings.setMeta(patch),
      icon: (directory: string, icon: string | undefined) => stores.peek(directory).settings.setIcon(icon),
      changeWorktree
    },
    mcp: { toggle: (directory: string, name: string) => toggleMcp(sdk, stores.peek(directory), name) },
    /** The directories that are loaded here, which the server keeps open. */
    activeDirectories: () => activeStores().map(({ state: [{ path }] }) => path.directory),
    refreshProviders,
    updateConfig
  }
}

const toggleActions = {
  connected: "disconnect",
  pending: "disconnect",
  disabled: "connect",
  failed: "connect",
  needs_client_registration: "connect",
  needs_auth: "authenticate"
} as const satisfies Record<McpStatus["status"], string>

/** Connects or disconnects an MCP server, or signs in if necessary. Rejects if that fails. */
async function toggleMcp(sdk: ServerSDK, { key: directory, state, loader }: Directory, name: string) {
  const known = unwrap(state[0]).mcp[name]
  if (!known) return
  const action = toggleActions[known.status]
  if (action === "authenticate") await sdk.client.mcp.auth.authenticate({ name, directory })
  else await sdk.api.mcp[action]({ server: name, location: { directory } })
  await Promise.all([loader.loadMcp(), loader.reloadMcpResources()])
}
