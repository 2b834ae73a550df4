// The part of the desktop bridge that the workbench uses. Optional groups may be missing.

import type { QuorvelApi } from "#common/bridge/bridge.ts"
import type { DesktopResult } from "#common/bridge/result.ts"
import type { LatexSelection } from "#common/latex/records.ts"
import type { DocumentsBridge } from "#renderer/documents/bridge.ts"
import type { KnowledgeBridge, MarketBridge } from "#renderer/knowledge/bridge.ts"
import type { CompileBridge } from "#renderer/latex/compile/jobs.ts"

/** The bridge for views. */
export type WorkbenchBridge = QuorvelApi & ShellBridge & DocumentsBridge

/** The bridge for the controller. */
export interface ShellBridge
  extends
    Pick<QuorvelApi, "info" | "subscribeAccount" | "login" | "logout" | "entryStage" | "hide">,
    Partial<
      Pick<
        QuorvelApi,
        "occlude" | "focusView" | "subscribeKeyboard" | "navigate" | "scholarPreview" | "scholarInterject"
      >
    > {
  /** Manages tabs whose pages are native views. */
  workspaceTabs?: QuorvelApi["workspaceTabs"]
  latex?: LatexBridge
  resources?: KnowledgeBridge
  market?: MarketBridge
  review?: { task(taskID: string): Promise<DesktopResult<unknown>> }
  word?: WordBridge
  browser?: {
    /** Resolves to true if this window should run the agent's command. */
    claim(requestID: string): Promise<boolean>
    setDownloadPath(directory: string): Promise<unknown>
  }
}

type WordBridge = Pick<QuorvelApi["word"], "execute" | "select">

export interface LatexBridge extends Partial<CompileBridge> {
  select(selection: LatexSelection | null, sessionID: string, accountID: string): Promise<DesktopResult<unknown>>
  deleteProject?(projectID: string, accountID: string): Promise<DesktopResult<unknown>>
}
