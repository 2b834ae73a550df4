import { createEffect, createRoot, untrack } from "solid-js"
import { createState } from "#renderer/kit/state.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { type SessionTab, tabKey } from "#renderer/state/tabs/window-tab.ts"
import type { ServerSync } from "#renderer/sync/mirror/server-mirror.ts"
import { useGlobal } from "#renderer/sync/server/global.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"

/**
 * The number of concurrent requests per server. Browsers allow six connections for all windows, and the open page needs
 * some.
 */
const MAX_CONCURRENT_LOADS = 2

/**
 * Preloads the sessions of all tabs, the visible one first, so that switching tabs is immediate. Also updates the
 * stored titles of the tabs. Must be called once per window.
 */
export function createTabWarmUp() {
  const tabs = useTabs()
  const server = useServer()
  const global = useGlobal()
  const [progress, update] = createState<Record<string, "loading" | "settled">>({})

  function syncOf(tab: SessionTab) {
    const connection = server.find(tab.server)
    return connection && global.ensureServerCtx(connection).sync
  }

  const isBusy = (key: string) =>
    tabs.store.filter((tab) => tab.server === key && progress[tabKey(tab)] === "loading").length >= MAX_CONCURRENT_LOADS

  createEffect(() => {
    for (const tab of [tabs.current(), ...tabs.store]) {
      const sync = tab?.type === "session" && !progress[tabKey(tab)] && !isBusy(tab.server) && syncOf(tab)
      if (sync) return untrack(() => void preloadSession(tab, sync))
    }
  })

  createEffect(() => {
    for (const tab of tabs.store) {
      const session = tab.type === "session" && syncOf(tab)?.session.peek(tab.sessionId)
      if (session) tabs.rememberSessionInfo(tab, session)
    }
  })

  async function preloadSession(tab: SessionTab, sync: ServerSync) {
    const key = tabKey(tab)
    update((draft) => (draft[key] = "loading"))
    try {
      const { directory } = await sync.session.resolve(tab.sessionId)
      // The root keeps the directory's store alive until the session has loaded.
      await createRoot((release) =>
        sync.ensureDirSyncContext(directory, { ahead: true }).session.sync(tab.sessionId).finally(release)
      )
    } catch (error) {
      console.warn(`Could not load the session ${tab.sessionId} of a tab`, error)
    }
    update((draft) => (draft[key] = "settled"))
  }

  return {
    /** Whether the tab was loaded but its session doesn't exist. */
    isMissing: (tab: SessionTab) => progress[tabKey(tab)] === "settled" && !syncOf(tab)?.session.peek(tab.sessionId)
  }
}
