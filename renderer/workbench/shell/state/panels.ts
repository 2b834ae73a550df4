// What stands beside a conversation.

import type { KnowledgeResults, ToolSummary } from "#renderer/platform/event/tool.ts"
import type { DocumentFilter, FileFilter, Panel, UtilityPanel } from "#renderer/workbench/shell/modules.ts"

export interface PanelsState {
  panel: Panel | null
  /** The list of documents covers the conversation and this, which comes back with it. */
  beneathDocuments: Panel | null
  /** A tool's result, shown in place of the panel's own content. */
  panelDetail: PanelDetail | null
  utilityTabs: readonly UtilityPanel[]
  documentFilter: DocumentFilter
  fileFilter: FileFilter
  /** What the files panel shows in place of its list. */
  openFile: string
  /** The tool call that opened the panel. */
  panelOperationID: string | null
  /** The tool calls whose panel the user has closed. They open none again. */
  dismissedPanels: readonly string[]
  browserURL: string
  /** The chat product's page of a knowledge source. */
  sourcePath: string

  // What the writing panel shows where its documents can't be tabs. A raised revision makes it load again.
  writingDocumentID: string
  writingProjectID: string
  writingRevision: number
}

interface PanelDetail {
  title: string
  summary: ToolSummary
  knowledge?: KnowledgeResults | undefined
}

export const NO_PANELS: PanelsState = {
  panel: null,
  beneathDocuments: null,
  panelDetail: null,
  utilityTabs: [],
  documentFilter: "all",
  fileFilter: "generated",
  openFile: "",
  panelOperationID: null,
  dismissedPanels: [],
  browserURL: "",
  sourcePath: "",
  writingDocumentID: "",
  writingProjectID: "",
  writingRevision: 0
}

export const isDismissed = (state: PanelsState, { operationID }: { operationID?: string | undefined }) =>
  operationID !== undefined && state.dismissedPanels.includes(operationID)

/** A panel that is new on screen brings the conversation back beside it; one that is there leaves the layout alone. */
export const revealPatch = (isNeeded: boolean) => ({ page: "code", ...(isNeeded && { dockCollapsed: false }) }) as const
