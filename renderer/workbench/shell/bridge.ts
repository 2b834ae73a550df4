// What the workbench calls in the main process. A desktop may lack any of the optional groups.

import type { QuorvelApi } from "#common/bridge.ts"
import type { DesktopResult } from "#common/bridge/result.ts"
import type { LatexSelection } from "#common/latex/records.ts"
import type { DocumentsBridge } from "#renderer/documents/bridge.ts"
import type { KnowledgeBridge, MarketBridge } from "#renderer/knowledge/bridge.ts"
import type { CompileBridge } from "#renderer/latex/compile/jobs.ts"

/** What the views get. */
export type WorkbenchBridge = QuorvelApi & ShellBridge & DocumentsBridge

/** What the controller needs. */
export interface ShellBridge
  extends
    Pick<QuorvelApi, "info" | "subscribeAccount" | "login" | "logout" | "entryStage" | "hide">,
    Partial<
      Pick<
        QuorvelApi,
        "occlude" | "focusView" | "subscribeKeyboard" | "navigate" | "scholarPreview" | "scholarInterject"
      >
    > {
  /** The host of the tabs whose pages are native views. */
  workspaceTabs?: QuorvelApi["workspaceTabs"]
  latex?: LatexBridge
  resources?: KnowledgeBridge
  market?: MarketBridge
  review?: { task(taskID: string): Promise<DesktopResult<unknown>> }
  word?: WordBridge
  browser?: {
    /** True when the agent's command is now this window's to run. */
    claim(requestID: string): Promise<boolean>
    setDownloadPath(directory: string): Promise<unknown>
  }
}

type WordBridge = Pick<QuorvelApi["word"], "execute" | "select">

export interface LatexBridge extends Partial<CompileBridge> {
  select(selection: LatexSelection | null, sessionID: string, accountID: string): Promise<DesktopResult<unknown>>
  deleteProject?(projectID: string, accountID: string): Promise<DesktopResult<unknown>>
}
