// What the workbench calls in the main process. A desktop may lack any of the optional groups.

import type { QuorvelApi } from "#common/bridge.ts"
import type { Occlude } from "#common/bridge/occlusion.ts"
import type { DesktopResult } from "#common/bridge/result.ts"
import type { JsonRecord } from "#common/json.ts"
import type { LatexSelection } from "#common/latex/records.ts"
import type { DocumentsBridge } from "#renderer/documents/bridge.ts"
import type { KnowledgeBridge, MarketBridge } from "#renderer/knowledge/bridge.ts"
import type { WordInput } from "#renderer/platform/event/handoff.ts"
import type { LambrekDocumentType } from "#renderer/session/documents/document.ts"
import type { ProductViews, TabViews } from "../frame/native/bridge.ts"
import type { TabChange, WorkspaceTarget } from "../tabs/tab.ts"

/** What the views get. */
export type WorkbenchBridge = QuorvelApi & ShellBridge & DocumentsBridge & Partial<ProductViews>

/** What the controller needs. */
export interface ShellBridge extends Pick<
  QuorvelApi,
  "info" | "subscribeAccount" | "login" | "logout" | "entryStage" | "hide"
> {
  occlude?: Occlude
  navigate?: (action: "reload") => Promise<unknown>
  scholarPreview?: (preview: JsonRecord) => Promise<unknown>
  scholarInterject?: (conversationID: string, text: string, messageID: string) => Promise<InterjectionAnswer>
  workspaceTabs?: WorkspaceTabsBridge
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

/** The host of the tabs whose pages are native views. */
export interface WorkspaceTabsBridge extends TabViews {
  /** Has the page save first, unless `discard` is set. True when the page is gone. */
  close(tabID: string, discard: boolean): Promise<boolean>
  hide(): Promise<unknown>
  subscribe(listener: (event: WorkspaceTabEvent) => void): () => void
  completeSelection(requestID: string, accepted: boolean): Promise<unknown>
}

/** Carries one of its optional members. */
export interface WorkspaceTabEvent {
  tabID: string
  patch?: TabChange
  open?: WorkspaceTarget
  selectionInput?: { requestID: string; input: Omit<WordInput, "sessionID"> }
}

export interface WordBridge {
  execute(command: WordCommand): Promise<DesktopResult<{ document?: { id?: string } } | undefined>>
  /** The document that the agent may work on in that session. */
  select(documentID: string | null, sessionID: string, accountID: string): Promise<DesktopResult<unknown>>
}

type WordCommand =
  | { op: "adoptSessionProject"; from: string; to: string }
  | { op: "createDocument"; sessionID?: string; title: string; docType: LambrekDocumentType }

export interface LatexBridge {
  select(selection: LatexSelection | null, sessionID: string, accountID: string): Promise<DesktopResult<unknown>>
  deleteProject?(projectID: string, accountID: string): Promise<DesktopResult<unknown>>
}

export interface InterjectionAnswer {
  accepted: boolean
  queued: boolean
}
