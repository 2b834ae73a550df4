// A tab of the workspace, and what makes two targets the same tab.

import type { LatexPlace } from "#renderer/latex/source/source-state.ts"
import type { RenamedFile, WorkspaceModule } from "#renderer/platform/event/tool.ts"

export interface WorkspaceTarget {
  module: WorkspaceModule
  /** The document or project. Without it, the module's home. */
  targetID?: string | undefined
  /** The file of a LaTeX project. */
  targetPath?: string | undefined
  title?: string | undefined
  /** The tab shows a review of its target instead of the target. */
  manuscriptReview?: boolean | undefined
}

export interface WorkspaceTab extends WorkspaceTarget {
  id: string
  /** When a tool last changed the target. A new value makes the tab read it again. */
  revision?: number | undefined
  /** The compile job to follow. */
  jobID?: string | undefined
  pdfPage?: number | undefined
  /** What a LaTeX tab shows of its project, for the next start. */
  place?: LatexPlace | undefined
  renamedFile?: RenamedFile | undefined
  dirty: boolean
  loading: boolean
  failed: boolean
}

/** A field that is given as undefined is cleared. */
export type TabChange = Partial<Omit<WorkspaceTab, "id">>

/** Stored links may name the writing module "word". */
export type GivenTarget = Omit<WorkspaceTarget, "module"> & { module: WorkspaceModule | "word" }

/** What an open LaTeX tab offers to those who close, delete or review its project. */
export interface WorkspaceEditor {
  dirty(): boolean
  /** True when it is saved. */
  save(): Promise<boolean>
  discard?(): void
  /** True when the project may be deleted. */
  prepareDelete?(): Promise<boolean>
  prepareReview?(): Promise<boolean>
  applyReview?(outcome: unknown): boolean | Promise<boolean>
}

export const currentModuleName = <Name extends string>(name: Name | "word") => (name === "word" ? "writing" : name)

export const inLambrek = (target: GivenTarget): WorkspaceTarget => ({
  ...target,
  module: currentModuleName<WorkspaceModule>(target.module)
})

/** A document and its review are two tabs; two files of one project are one. */
export const workspaceTargetKey = ({ module, targetID, manuscriptReview }: WorkspaceTarget) =>
  JSON.stringify([module, targetID || null, Boolean(manuscriptReview)])

/** The tab of a manuscript review names its project too, but holds none of its text. */
export const editsLatexProject = (tab: WorkspaceTarget, projectID: string) =>
  tab.module === "latex" && tab.targetID === projectID && !tab.manuscriptReview
