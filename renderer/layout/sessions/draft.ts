// Turns a draft into a session, which the menu actions of its row need.

import { type Accessor, createComputed, createSignal, on, onCleanup } from "solid-js"
import type { Session } from "#common/records/session.ts"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import type { TargetServer } from "#renderer/prompt/send/post.ts"
import { isBeingPromoted, promoteDraftToSession } from "#renderer/prompt/send/promote.ts"
import { tabPrompt } from "#renderer/prompt/state/prompt-session.ts"
import type { Tabs } from "#renderer/state/tabs/tabs.ts"
import { type DraftTab, indexOfTab, tabKey } from "#renderer/state/tabs/window-tab.ts"
import { withSidebarRequestTimeout } from "#renderer/sync/read/session-lists.ts"
import { formatServerError, isTimeout } from "#renderer/sync/server/error.ts"

/**
 * Allows one promotion at a time. `running` holds its draft and controller, which the two
 * computations below use to cancel it.
 */
export function createSidebarDraftSession(input: {
  scope: Accessor<string>
  server: Accessor<TargetServer>
  tabs: Tabs
  remember: (session: Session) => void
}) {
  const { tabs } = input
  const { t } = useLanguage()
  const [running, setRunning] = createSignal<{ draft: DraftTab; controller: AbortController }>()

  // The cleanup runs before each rerun and on disposal, so a change of scope aborts the promotion
  // that is running at that moment.
  createComputed(on(input.scope, () => onCleanup(() => running()?.controller.abort())))
  // Aborts when the draft's tab is closed. Once the draft is recorded as promoted, a missing tab
  // no longer counts as closing.
  createComputed(() => {
    const promotion = running()
    if (!promotion || tabs.promotedDraft(promotion.draft.draftID)) return
    if (indexOfTab(tabs.store, tabKey(promotion.draft)) < 0) promotion.controller.abort()
  })

  /** Returns undefined if this fails. The user is notified, except if they closed the draft themselves. */
  async function promote(draft: DraftTab) {
    // Read once, so that the promotion and the later renaming use the same server even if the
    // selection changes meanwhile.
    const server = input.server()
    const controller = new AbortController()
    const { draftID, directory, worktree } = draft
    // The draft needs its tab before `setRunning`, because the computation above would otherwise
    // abort the promotion at once.
    tabs.restoreDraft(draft)
    const prompt = tabPrompt(tabs, draft, server.sdk.scope, { draftID })
    // A repeated call returns before `setRunning` and the `try`, so its `finally` can't clear the
    // promotion that is still running.
    if (running() || isBeingPromoted(prompt)) return undefined
    setRunning({ draft, controller })
    // Read before the first await, so it is the title that the draft had when the promotion began.
    const title = tabs.info[tabKey(draft)]?.title
    try {
      const promotion = { server, tabs, draftID, directory, worktree, prompt, onCreated: input.remember }
      const session = await withSidebarRequestTimeout(
        (signal) => promoteDraftToSession({ ...promotion, signal }),
        controller.signal
      )
      // Awaited inside the `try`, so `busy` stays true until the renaming is done too.
      return title ? await keepTitle(server, session, title) : session
    } catch (error) {
      // This controller is aborted only by the two computations above, so a closed draft or a
      // changed scope shows no error. A timeout doesn't abort it and is reported below.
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

  /** A list would otherwise call it "New conversation", since its text isn't sent yet. */
  async function keepTitle({ sdk }: TargetServer, session: Session, title: string) {
    const renamed = { ...session, title }
    const address = { sessionID: session.id, directory: session.directory }
    const answer = await sdk
      .createApi(session.directory)
      .session.rename({ ...address, title })
      .then(() => true)
      .catch(logFailure("name a draft's session"))
    // The session exists even if the renaming failed, so it is returned with its former title
    // instead of as an error.
    if (!answer) return session
    // The session was already remembered when it was created; this passes it on again with its
    // title.
    input.remember(renamed)
    return renamed
  }

  return { busy: () => running() !== undefined, promote }
}
