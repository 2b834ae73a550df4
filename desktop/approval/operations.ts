// Handles the pages' calls to smart approval. Each window has its own state, which ends with its page.

import type { BrowserWindow } from "electron"
import type { APPROVAL_REQUESTS } from "#common/bridge/approval.ts"
import type { SidecarConnection } from "#common/bridge/bridge.ts"
import { createNativeApproval, type NativeApproval } from "#desktop/approval/approval.ts"
import type { ToolOperation } from "#desktop/approval/evidence/evidence.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import type { Caller, Handlers } from "#desktop/shell/bridge/register.ts"
import { logFailure } from "#desktop/shell/log/log.ts"
import type { ApprovalSurface } from "#desktop/workbench/injected/research/contract.ts"

interface ApprovalOperationsInput {
  runtime: Promise<{ client: QuorvelClient; beforeSwitch: Set<() => Promise<void>> }>
  connection: () => Promise<SidecarConnection>
  /** Reads the page of the research browser, as evidence for the agent's actions there. */
  readResearchPage: (
    window: BrowserWindow,
    sessionID: string,
    input: ToolOperation["input"]
  ) => Promise<ApprovalSurface | undefined>
}

export function approvalOperations({ runtime, connection, readResearchPage }: ApprovalOperationsInput) {
  const approvals = new Map<BrowserWindow, NativeApproval>()
  // Shared by the approvals of all windows, unlike the map above, which keeps one approval for
  // each window. With a set of its own, a window wouldn't see the entries of the others.
  const claims = new Set<string>()

  // Creates the approval on a window's first call and returns the same one until its page ends.
  // Nothing here waits, so two simultaneous calls can't create two.
  function approvalOf({ window, folder }: Caller, client: QuorvelClient) {
    const known = approvals.get(window)
    if (known) return known
    const approval = createNativeApproval({
      client,
      connection,
      claims,
      readPage: (sessionID, input) => readResearchPage(window, sessionID, input),
      // The result of `folder` is dropped, so it is called only as a check. It is repeated because
      // things may have changed while the status was loading.
      async identity() {
        folder()
        const identity = await client.status()
        folder()
        return identity
      }
    })
    approvals.set(window, approval)
    endWithPage(window, () => end(window))
    return approval
  }

  async function end(window: BrowserWindow) {
    const approval = approvals.get(window)
    // Removed before the wait, so that a reloaded page gets a new approval and not the one being
    // cleared. A second call finds nothing and does no harm.
    approvals.delete(window)
    await approval?.clear().catch(logFailure("approval", "failed to switch smart approval off"))
  }

  // The windows are looked up when the callback runs, not now. The keys are copied first, because
  // `end` deletes from the map.
  runtime.then(
    ({ beforeSwitch }) =>
      beforeSwitch.add(async () => void (await Promise.all([...approvals.keys()].map((window) => end(window))))),
    () => undefined // The start of the agent server reports this failure.
  )

  const serve =
    <Values extends unknown[], Answer>(operation: (approval: NativeApproval, ...values: Values) => Promise<Answer>) =>
    async (caller: Caller, ...values: Values) => {
      const { client } = await runtime
      // The window may close while the runtime starts. Its "closed" event would then be over, and
      // a new entry in the map would never be removed.
      if (caller.window.isDestroyed()) throw new Error("The window has closed")
      return operation(approvalOf(caller, client), ...values)
    }

  return {
    "quorvel.approval.state": serve((approval, ...place) => approval.state(...place)),
    "quorvel.approval.setMode": serve((approval, ...mode) => approval.setMode(...mode)),
    "quorvel.approval.review": serve((approval, ...request) => approval.review(...request))
  } satisfies Pick<Handlers, keyof typeof APPROVAL_REQUESTS>
}

/** Calls `end` once, when the window's page is closed, reloaded or has crashed. */
function endWithPage(window: BrowserWindow, end: () => Promise<void>) {
  // Kept in a variable, because a closed window no longer gives access to its page.
  const page = window.webContents
  // Whichever event comes first removes the listeners for all of them, so `end` can't run twice.
  const stop = () => {
    window.off("closed", stop)
    if (!page.isDestroyed()) page.off("render-process-gone", stop).off("did-start-navigation", onNavigation)
    void end()
  }
  const onNavigation = ({
    isMainFrame,
    isSameDocument
  }: Electron.Event<Electron.WebContentsDidStartNavigationEventParams>) => {
    // Frames inside the page and jumps within the same document leave the page's state alive.
    if (isMainFrame && !isSameDocument) stop()
  }
  window.once("closed", stop)
  page.on("render-process-gone", stop).on("did-start-navigation", onNavigation)
}
