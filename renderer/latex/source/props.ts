import type { QuorvelApi } from "#common/bridge.ts"
import type { ReviewOutcome } from "#common/latex/records.ts"
import type { LatexPlace } from "#renderer/latex/source/source-state.ts"
import type { RenamedFile } from "#renderer/platform/event/tool.ts"

export type LatexBridge = Pick<QuorvelApi, "latex"> & { projectManager?: { hide(): Promise<unknown> } }

/** What the workbench tells a LaTeX tab. Another project, account or backend needs a new controller. */
export interface LatexTabProps {
  bridge: LatexBridge
  accountID: string | undefined
  backend: string | undefined
  projectID: string
  projectTitle?: string | undefined
  /** A file to show. The tab withdraws the wish once it has dealt with it. */
  preferredPath?: string | undefined
  renamedFile?: RenamedFile | undefined
  /** Changes whenever a tool has touched the project. */
  revision?: number | undefined
  jobID?: string | undefined
  pdfPage?: number | undefined
  /** Where the user was when the tab was last open. */
  place?: LatexPlace | undefined
  active: boolean
  deleting: boolean
  /** A decision on the agent's edits is being applied to the project. */
  reviewing: boolean
  selectionScope: string | undefined
  /** This is the tab whose file the agent of that conversation works on. */
  selectionActive: boolean
  /** Without a path, the conversation no longer looks at this project. */
  onSelectFile: (scope: string, path: string | undefined) => void
  onBackHome?: (() => void) | undefined
  onWorkspaceState: (report: TabReport) => void
  /** Answers the function that ends the registration. */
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

/** For those who close the tab, delete its project or apply a review to it. */
export interface TabEditor {
  dirty(): boolean
  save(): Promise<boolean>
  discard(): void
  prepareDelete(): Promise<boolean>
  prepareReview(): Promise<boolean>
  applyReview(outcome: Pick<ReviewOutcome, "files">): Promise<boolean>
}
