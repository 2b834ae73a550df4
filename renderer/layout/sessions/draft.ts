// Turns a draft into a session, which the menu actions of its row need.

import { type Accessor, createComputed, createSignal, on, onCleanup } from "solid-js"
import type { Session } from "#common/records/session.ts"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { TargetServer } from "#renderer/prompt/send/post.ts"
import { isBeingPromoted, promoteDraftToSession } from "#renderer/prompt/send/promote.ts"
import { tabPrompt } from "#renderer/prompt/state/prompt-session.ts"
import type { Tabs } from "#renderer/state/tabs/tabs.ts"
import { type DraftTab, indexOfTab, tabKey } from "#renderer/state/tabs/window-tab.ts"
import { withSidebarRequestTimeout } from "#renderer/sync/read/session-lists.ts"
import { formatServerError, isTimeout } from "#renderer/sync/server/error.ts"

export function createSidebarDraftSession(input: {
  scope: Accessor<string>
  server: Accessor<TargetServer>
  tabs: Tabs
  remember: (session: Session) => void
}) {
  const { tabs } = input
  const { t } = useLanguage()
  const [running, setRunning] = createSignal<{ draft: DraftTab; controller: AbortController }>()

  createComputed(on(input.scope, () => onCleanup(() => running()?.controller.abort())))
  createComputed(() => {
    const promotion = running()
    if (!promotion || tabs.promotedDraft(promotion.draft.draftID)) return
    if (indexOfTab(tabs.store, tabKey(promotion.draft)) < 0) promotion.controller.abort()
  })

  /** Returns undefined if this fails. The user is notified, except if they closed the draft themselves. */
  async function promote(draft: DraftTab) {
    const server = input.server()
    const controller = new AbortController()
    const { draftID, directory, worktree } = draft
    tabs.restoreDraft(draft)
    const prompt = tabPrompt(tabs, draft, server.sdk.scope, { draftID })
    if (running() || isBeingPromoted(prompt)) return undefined
    setRunning({ draft, controller })
    try {
      const promotion = { server, tabs, draftID, directory, worktree, prompt, onCreated: input.remember }
      return await withSidebarRequestTimeout(
        (signal) => promoteDraftToSession({ ...promotion, signal }),
        controller.signal
      )
    } catch (error) {
      if (controller.signal.aborted) return undefined
      console.warn("The draft did not become a session", error)
      const isLate = isTimeout(error)
      showToast({
        variant: "error",
        title: t(isLate ? "quorvel.sessions.error.timeout" : "quorvel.sessions.error.service"),
        ...(!isLate && { description: formatServerError(error, t) })
      })
      return undefined
    } finally {
      setRunning(undefined)
    }
  }

  return { busy: () => running() !== undefined, promote }
}
