// A directory of a server: its store, the loading of its data, and its events.

import { createMemo, onCleanup } from "solid-js"
import { unwrap } from "solid-js/store"
import { withoutAbsent } from "#common/json.ts"
import { createState, overwrite } from "#renderer/kit/state.ts"
import { emptyDirectoryData } from "#renderer/sync/directory/data.ts"
import { createDirectoryLoader } from "#renderer/sync/directory/load.ts"
import type { DirectoryServices } from "#renderer/sync/directory/services.ts"
import { createSessionList } from "#renderer/sync/directory/session-list.ts"
import { createProjectSettings } from "#renderer/sync/directory/settings.ts"
import type { EvictionGuard } from "#renderer/sync/directory/stores.ts"
import { sessionTree } from "#renderer/sync/directory/tree.ts"
import { missingFolder } from "#renderer/sync/server/error.ts"
import type { ServerEvent } from "#renderer/sync/server/event/event.ts"

export type Directory = ReturnType<typeof createDirectory>

/** `withoutEviction` prevents the eviction of the store until a promise has settled. */
export function createDirectory(key: string, services: DirectoryServices, withoutEviction: EvictionGuard) {
  const state = createState(emptyDirectoryData(key))
  const [store, update] = state
  const unwrapped = unwrap(store)
  const list = createSessionList(key, state, services)
  const loader = createDirectoryLoader(key, state, services, reportFailure)
  const tree = createMemo(() => sessionTree(store.session))

  /** Only active directories are loaded. Loading one makes the server start its instance. */
  let isActive = false
  /** Whether it is only loaded in advance, and the user hasn't opened it yet. */
  let isAhead = true
  let wantsMcp = false
  let loading: Promise<void> | undefined
  let isDisposed = false
  onCleanup(() => (isDisposed = true))

  function activate(ahead = false) {
    isAhead &&= ahead
    if (isActive) return
    isActive = true
    void reload()
  }

  /** Called when the directory was deleted. It is not loaded again until it is opened. */
  function deactivate() {
    isActive = wantsMcp = false
    list.reset()
  }

  const isMissingAhead = (failure: unknown) => isAhead && missingFolder(failure) !== undefined

  /** A missing directory that was loaded in advance isn't reported until the user opens it, which loads it again. */
  function reportFailure(failure: unknown) {
    if (isMissingAhead(failure)) return deactivate()
    services.notices.reportDirectoryFailure(key, failure)
  }

  /**
   * Loads the directory again after a failure, for instance because its disk wasn't connected. Returns whether
   * everything is loaded now.
   */
  async function retry() {
    if (!isActive) activate()
    // A part of the running load may have failed already.
    else await loading
    if (!loading && unwrapped.status !== "complete") void reload()
    await loading
    return unwrapped.status === "complete"
  }

  /** Waits for a running load and then starts another one, because the first may have missed the latest change. */
  function reload() {
    const done: Promise<void> = Promise.resolve(loading)
      .then(() => (isActive && !isDisposed ? load() : undefined))
      .finally(() => loading === done && (loading = undefined))
    loading = done
    return withoutEviction(done)
  }

  function load() {
    const activity = services.refreshActivity(unwrapped.path.directory)
    return loader.load([loadSessions(), activity, ...(wantsMcp ? [loader.loadMcp(), loader.reloadMcpResources()] : [])])
  }

  const loadSessions = (limit?: number) =>
    withoutEviction(list.load(limit)).catch((failure: unknown) => {
      if (!isMissingAhead(failure)) services.notices.reportSessionsFailure(key, failure)
    })

  function enableMcp() {
    if (wantsMcp) return
    wantsMcp = true
    if (isActive) loader.loadMcp().catch(reportFailure)
  }

  function apply(event: ServerEvent) {
    const inBackground = (load: Promise<unknown>) =>
      load.catch((failure: unknown) => console.warn(`Failed to reload after ${event.type}`, key, failure))

    switch (event.type) {
      case "server.instance.disposed":
      case "config.updated":
      case "agent.updated":
      case "command.updated":
      case "session.moved":
      case "session.forked":
        return isActive && services.queueReload(key)
      case "vcs.branch.updated": {
        const vcs = withoutAbsent({ ...unwrapped.vcs, branch: event.properties.branch })
        update((draft) => overwrite(draft.vcs, vcs))
        // A running load could restore the old branch, and a new repository has a default branch only now.
        return (loading || !vcs.default_branch) && inBackground(loader.loadVcs())
      }
      case "lsp.updated":
        return isActive && inBackground(loader.loadLsp())
      case "mcp.status.changed":
        return wantsMcp && inBackground(loader.loadMcp())
      case "mcp.resources.changed":
        return loader.reloadMcpResources()
      case "reference.updated":
        return services.queryClient.invalidateQueries({ queryKey: services.queryOptions.references(key).queryKey })
      default:
        return undefined
    }
  }

  return {
    key,
    state,
    list,
    loader,
    withoutEviction,
    tree,
    settings: createProjectSettings(services.scope, key, update),
    isActive: () => isActive,
    activate,
    deactivate,
    retry,
    enableMcp,
    reload,
    loadSessions,
    apply: (event: ServerEvent) => void apply(event)
  }
}
