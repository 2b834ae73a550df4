import type { QuorvelApi } from "#common/bridge/bridge.ts"
import type { ReviewOutcome } from "#common/latex/records.ts"
import type { LatexPlace } from "#renderer/latex/source/source-state.ts"
import type { RenamedFile } from "#renderer/platform/event/tool.ts"

export type LatexBridge = Pick<QuorvelApi, "latex"> & { projectManager?: { hide(): Promise<unknown> } }

/** The props that the workbench gives to a LaTeX tab. Another project, account or backend needs a new controller. */
export interface LatexTabProps {
  bridge: LatexBridge
  accountID: string | undefined
  backend: string | undefined
  projectID: string
  projectTitle?: string | undefined
  /** A file to open. The tab clears this prop through `onWorkspaceState`. */
  preferredPath?: string | undefined
  renamedFile?: RenamedFile | undefined
  /** Changes whenever a tool has changed the project. */
  revision?: number | undefined
  jobID?: string | undefined
  pdfPage?: number | undefined
  /** The file and view mode when the tab was last open. */
  place?: LatexPlace | undefined
  active: boolean
  deleting: boolean
  /** Whether a review decision is being applied to the project. */
  reviewing: boolean
  selectionScope: string | undefined
  /** Whether the agent of that conversation works on this tab's file. */
  selectionActive: boolean
  /** Called without a path when the conversation no longer uses this project. */
  onSelectFile: (scope: string, path: string | undefined) => void
  onBackHome?: (() => void) | undefined
  onWorkspaceState: (report: TabReport) => void
  /** Returns a function that ends the registration. */
  registerEditor: (editor: TabEditor) => () => void
}

export interface TabReport {
  title?: string
  targetPath?: undefined
  place?: LatexPlace
  loading?: boolean
  dirty?: boolean
  failed?: boolean
}

/** Used for closing the tab, deleting its project and applying reviews to it. */
export interface TabEditor {
  dirty(): boolean
  save(): Promise<boolean>
  discard(): void
  prepareDelete(): Promise<boolean>
  prepareReview(): Promise<boolean>
  applyReview(outcome: Pick<ReviewOutcome, "files">): Promise<boolean>
}
