// Shows pages of the writing and the review product in tabs of the app's page.

import type { BrowserWindow } from "electron"
import type { TABS_REQUESTS } from "#common/bridge/tabs.ts"
import { optionalText } from "#common/json.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { pushEvent } from "#desktop/shell/bridge/push-event.ts"
import type { Handlers } from "#desktop/shell/bridge/register.ts"
import { logFailure } from "#desktop/shell/log/log.ts"
import { registerSaver } from "#desktop/shell/window/unsaved.ts"
import { signedInAccount } from "#desktop/workbench/operations/account.ts"
import { runAsAccount } from "#desktop/workbench/run-as-account.ts"
import type { DesktopRuntime } from "#desktop/workbench/runtime.ts"
import { createWindowTabs, type WindowTabs } from "#desktop/workbench/tabs/window.ts"
import { createWritingSelectionRelay } from "#desktop/workbench/writing-page/selection/relay.ts"
import { createWritingSelection } from "#desktop/workbench/writing-page/selection/tracker.ts"

/** How long closing a window, quitting or switching accounts waits for unsaved changes. */
const SAVE_TIMEOUT_MS = 10_000

/**
 * A window gets its entry in `windows` with its first request and loses it when it closes. The
 * selection tracker and the relay exist once for all windows, so `currentWindow` has to record
 * whose document the tracker follows.
 */
export function workspaceTabs(pendingRuntime: Promise<DesktopRuntime>) {
  const windows = new Map<BrowserWindow, WindowTabs>()

  /** Returns undefined if the request fails. */
  async function runForAccount<Value>(work: (client: QuorvelClient, userID: string) => Promise<Value>) {
    const runtime = await pendingRuntime
    const answer = await runAsAccount(runtime, ({ userID }) => work(runtime.client, userID))
    // The value is wrapped so that a successful answer that is itself undefined still differs from
    // a failed request. `select` below depends on this, because it only tests whether there is an
    // object.
    return answer.ok ? { value: answer.value } : undefined
  }

  const writingDocument = async (documentID: string) =>
    (await runForAccount((client, userID) => client.writingDocument(documentID, { userID })))?.value

  async function reviewTitle(projectID: string) {
    const projects = await runForAccount((client, userID) => client.reviewProjects({ userID }))
    // Gives undefined both if the request fails and if no project has this id. The tab then keeps
    // the title it has.
    return projects?.value.find(({ id }) => id === projectID)?.name
  }

  const selection = createWritingSelection({
    load: writingDocument,
    select: async (documentID) => (await runForAccount((client) => client.writingSelection(documentID))) !== undefined
  })
  /** The window that has shown a document last. */
  let currentWindow: BrowserWindow | undefined
  const relay = createWritingSelectionRelay<BrowserWindow>({
    load: writingDocument,
    emit: (window, event) => pushEvent(window, "quorvel.workspaceTabs.subscribe", event),
    // A window without an entry, for example one that has been closed, counts as not current.
    isCurrent: (window, tabID, documentID) => windows.get(window)?.isCurrent(tabID, documentID) ?? false
  })

  function tabsOf(window: BrowserWindow) {
    // Each request of a window must get the same tabs, because they hold its pages by tab id.
    const known = windows.get(window)
    if (known) return known
    const tabs = createWindowTabs(window, {
      async prepare() {
        const runtime = await pendingRuntime
        // A rejection ends `open` after the last tab's page is hidden but before a page is
        // created, so nothing is stored for the new tab's id. Reused pages don't pass this check.
        if (!(await signedInAccount(runtime)) || runtime.isBusy()) throw new Error("Login required")
        return runtime
      },
      emit: (event) => pushEvent(window, "quorvel.workspaceTabs.subscribe", event),
      onDocument(documentID) {
        // Ignores a window that stops showing a document if another one still shows one.
        if (!documentID && currentWindow !== window) return
        // For example, window A shows a document, then B shows another. When A hides its page, the
        // tracker keeps B's document. When B hides its page, the tracker gets undefined.
        currentWindow = window
        selection.update(documentID)
      },
      titleOf: async ({ module, targetID }) =>
        module === "review" ? reviewTitle(targetID) : optionalText((await writingDocument(targetID))?.["title"]),
      // A failure is logged instead of passed on, because `save` waits for this promise. If it
      // rejected, switching accounts would stop before the pages are closed.
      onUnsaved: (title, text) =>
        pendingRuntime
          .then(({ accounts }) => accounts.keepUnsaved(title, text))
          .catch(logFailure("tabs", "failed to keep the text of a page")),
      onInstruction: (...instruction) => relay.submit(window, ...instruction)
    })
    windows.set(window, tabs)
    window.once("closed", () => {
      // Removed first, so that the saver and the relay no longer find these tabs. `closeAll`
      // discards the pages without asking, so nothing can be saved from here on.
      windows.delete(window)
      void tabs.closeAll()
    })
    return tabs
  }

  // The pages of a window save side by side, each with the full time limit, so three slow pages
  // take about as long as one.
  registerSaver((window) => windows.get(window)?.save(SAVE_TIMEOUT_MS))
  pendingRuntime.then(
    (runtime) =>
      runtime.beforeSwitch.add(async () => {
        // All windows must finish saving before the first page closes, because closing discards
        // what is left. `windows` is read again for closing, which includes a window that got its
        // first tab meanwhile.
        await Promise.all([...windows.values()].map((tabs) => tabs.save(SAVE_TIMEOUT_MS)))
        await Promise.all([...windows.values()].map((tabs) => tabs.closeAll()))
      }),
    () => "reported when the agent server starts"
  )

  return {
    "quorvel.workspaceTabs.open": ({ window }, tab, bounds, labels) => tabsOf(window).open(tab, bounds, labels),
    "quorvel.workspaceTabs.activate": ({ window }, id, bounds) => tabsOf(window).activate(id, bounds),
    "quorvel.workspaceTabs.resize": ({ window }, id, bounds) => tabsOf(window).resize(id, bounds),
    "quorvel.workspaceTabs.hide": ({ window }) => tabsOf(window).hide(),
    "quorvel.workspaceTabs.refresh": ({ window }, id) => tabsOf(window).refresh(id),
    "quorvel.workspaceTabs.close": ({ window }, id, discard) => tabsOf(window).close(id, discard === true),
    "quorvel.workspaceTabs.keep": ({ window }, id) => tabsOf(window).keep(id),
    "quorvel.workspaceTabs.completeSelection": ({ window }, requestID, accepted) =>
      relay.complete(window, requestID, accepted === true)
  } satisfies Pick<Handlers, keyof typeof TABS_REQUESTS>
}
