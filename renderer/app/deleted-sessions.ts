// Removes the local data of deleted conversations.

import { createEffect, createRoot, getOwner } from "solid-js"
import { forgetBrowser } from "#renderer/browser/browser-memory.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import type { ServerScope } from "#renderer/platform/scope.ts"
import { removeSessionStore } from "#renderer/platform/storage/persisted.ts"
import { createPersistedPromptInputHistory } from "#renderer/prompt/history/prompt-history-store.ts"
import { onSessionDeleted } from "#renderer/state/session/deleted.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { forgetStoredPanels } from "#renderer/workbench/shell/conversation/stored-panels.ts"

export function DeletedSessionCleanup() {
  const tabs = useTabs()
  const platform = usePlatform()
  const promptHistory = createPersistedPromptInputHistory()
  const owner = getOwner()

  function isShown(id: string) {
    const route = tabs.route()
    const isRouted = route.type === "session" && route.sessionId === id
    return isRouted || tabs.store.some((tab) => tab.type === "session" && tab.sessionId === id)
  }

  function removeLocalData(id: string, directory: string, scope: ServerScope) {
    removeSessionStore(scope, directory, id, platform)
    void promptHistory.forget(id)
    forgetStoredPanels(id)
    // Otherwise, the user would stay signed in to the websites that were open beside the conversation.
    for (const cookies of forgetBrowser(id))
      void platform.quorvel?.browser.forget(cookies).catch(logFailure("clear a deleted conversation's browser"))
  }

  onSessionDeleted((session, scope) =>
    createRoot((dispose) => {
      // Waits while the conversation is open, because its page offers to move the unsent text to a new one.
      createEffect(() => {
        if (isShown(session.id)) return
        dispose()
        removeLocalData(session.id, session.directory, scope)
      })
    }, owner)
  )
  return null
}
