// The panels beside a conversation.

import type { KnowledgeResults, ToolSummary } from "#renderer/platform/event/tool.ts"
import type { DocumentFilter, FileFilter, Panel, UtilityPanel } from "#renderer/workbench/shell/modules.ts"

export interface PanelsState {
  panel: Panel | null
  /** The panel that was open before the documents home. It is shown again when the home closes. */
  beneathDocuments: Panel | null
  /** A tool's result that replaces the panel's own content. */
  panelDetail: PanelDetail | null
  utilityTabs: readonly UtilityPanel[]
  documentFilter: DocumentFilter
  fileFilter: FileFilter
  /** The path of the file that is open in the files panel. */
  openFile: string
  /** The id of the tool call that opened the panel. */
  panelOperationID: string | null
  /** Tool calls whose panel the user has closed. They can't open it again. */
  dismissedPanels: readonly string[]
  browserURL: string
  /** The chat product's page for a knowledge source. */
  sourcePath: string

  // The content of the writing panel, used if documents can't be tabs. Increasing the revision reloads the page.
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

/** A panel that was hidden is shown with the conversation beside it. A visible panel keeps the layout. */
export const revealPatch = (isNeeded: boolean) => ({ page: "code", ...(isNeeded && { dockCollapsed: false }) }) as const
