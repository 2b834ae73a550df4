import { createEffect, createRoot, untrack } from "solid-js"
import { createState } from "#renderer/kit/state.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { type SessionTab, tabKey } from "#renderer/state/tabs/window-tab.ts"
import type { ServerSync } from "#renderer/sync/mirror/server-sync.ts"
import { useGlobal } from "#renderer/sync/server/global.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"

/** For each server: a browser opens six connections to it for all windows together, and the shown page needs some. */
const AT_ONCE = 2

/**
 * Loads each session tab once, the shown one first, so that switching to it waits for nothing, and keeps the tabs'
 * remembered titles current. Call it once for a window.
 */
export function createTabWarmUp() {
  const [tabs, server, global] = [useTabs(), useServer(), useGlobal()]
  const [progress, update] = createState<Record<string, "loading" | "settled">>({})

  function syncOf(tab: SessionTab) {
    const connection = server.find(tab.server)
    return connection && global.ensureServerCtx(connection).sync
  }

  const isBusy = (key: string) =>
    tabs.store.filter((tab) => tab.server === key && progress[tabKey(tab)] === "loading").length >= AT_ONCE

  createEffect(() => {
    for (const tab of [tabs.current(), ...tabs.store]) {
      const sync = tab?.type === "session" && !progress[tabKey(tab)] && !isBusy(tab.server) && syncOf(tab)
      if (sync) return untrack(() => void warm(tab, sync))
    }
  })

  createEffect(() => {
    for (const tab of tabs.store) {
      const session = tab.type === "session" && syncOf(tab)?.session.peek(tab.sessionId)
      if (session) tabs.rememberSessionInfo(tab, session)
    }
  })

  async function warm(tab: SessionTab, sync: ServerSync) {
    const key = tabKey(tab)
    update((draft) => (draft[key] = "loading"))
    try {
      const { directory } = await sync.session.resolve(tab.sessionId)
      // The directory's store is kept for as long as the scope that asks for it.
      await createRoot((release) =>
        sync.ensureDirSyncContext(directory, { ahead: true }).session.sync(tab.sessionId).finally(release)
      )
    } catch (error) {
      console.warn(`Could not load the session ${tab.sessionId} of a tab`, error)
    }
    update((draft) => (draft[key] = "settled"))
  }

  return {
    /** Its loading is over and has brought no session. */
    isMissing: (tab: SessionTab) => progress[tabKey(tab)] === "settled" && !syncOf(tab)?.session.peek(tab.sessionId)
  }
}
