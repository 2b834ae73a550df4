// What answers the pages' calls to smart approval. Each window has its own, which ends with the page that it shows.

import type { BrowserWindow } from "electron"
import type { SidecarConnection } from "#common/bridge.ts"
import type { APPROVAL_REQUESTS } from "#common/bridge/approval.ts"
import { createNativeApproval, type NativeApproval } from "#desktop/approval/bridge.ts"
import type { ToolOperation } from "#desktop/approval/evidence/evidence.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import type { Caller, Handlers } from "#desktop/shell/bridge/register.ts"
import { logFailure } from "#desktop/shell/log/log.ts"
import type { ApprovalSurface } from "#desktop/workbench/injected/research/contract.ts"

interface ApprovalOperationsInput {
  runtime: Promise<{ client: QuorvelClient; beforeSwitch: Set<() => Promise<void>> }>
  connection: () => Promise<SidecarConnection>
  /** What the agent does in the research browser is judged by it. */
  readResearchPage: (
    window: BrowserWindow,
    sessionID: string,
    input: ToolOperation["input"]
  ) => Promise<ApprovalSurface | undefined>
}

export function approvalOperations({ runtime, connection, readResearchPage }: ApprovalOperationsInput) {
  const bridges = new Map<BrowserWindow, NativeApproval>()
  const claims = new Set<string>()

  function bridgeOf({ window, folder }: Caller, client: QuorvelClient) {
    const known = bridges.get(window)
    if (known) return known
    const bridge = createNativeApproval({
      client,
      connection,
      claims,
      readPage: (sessionID, input) => readResearchPage(window, sessionID, input),
      async identity() {
        folder()
        const identity = await client.status()
        folder()
        return identity
      }
    })
    bridges.set(window, bridge)
    endWithPage(window, () => end(window))
    return bridge
  }

  async function end(window: BrowserWindow) {
    const bridge = bridges.get(window)
    bridges.delete(window)
    await bridge?.clear().catch(logFailure("approval", "failed to switch smart approval off"))
  }

  runtime.then(
    ({ beforeSwitch }) =>
      beforeSwitch.add(async () => void (await Promise.all([...bridges.keys()].map((window) => end(window))))),
    () => "told of with the start of the agent server"
  )

  const serve =
    <Values extends unknown[], Answer>(operation: (bridge: NativeApproval, ...values: Values) => Promise<Answer>) =>
    async (caller: Caller, ...values: Values) => {
      const { client } = await runtime
      if (caller.window.isDestroyed()) throw new Error("The window has closed")
      return operation(bridgeOf(caller, client), ...values)
    }

  return {
    "quorvel.approval.state": serve((bridge, ...place) => bridge.state(...place)),
    "quorvel.approval.setMode": serve((bridge, ...mode) => bridge.setMode(...mode)),
    "quorvel.approval.review": serve((bridge, ...request) => bridge.review(...request))
  } satisfies Pick<Handlers, keyof typeof APPROVAL_REQUESTS>
}

/** Calls once, when the window's page goes. */
function endWithPage(window: BrowserWindow, end: () => Promise<void>) {
  const page = window.webContents
  const stop = () => {
    window.off("closed", stop)
    if (!page.isDestroyed()) page.off("render-process-gone", stop).off("did-start-navigation", onNavigation)
    void end()
  }
  const onNavigation = ({
    isMainFrame,
    isSameDocument
  }: Electron.Event<Electron.WebContentsDidStartNavigationEventParams>) => {
    if (isMainFrame && !isSameDocument) stop()
  }
  window.once("closed", stop)
  page.on("render-process-gone", stop).on("did-start-navigation", onNavigation)
}
