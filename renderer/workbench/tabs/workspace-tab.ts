// The tabs of the workspace, and the rule for when two targets share a tab.

import type { LatexPlace } from "#renderer/latex/source/source-state.ts"
import type { RenamedFile, WorkspaceModule } from "#renderer/platform/event/tool.ts"
import type { LambrekDocumentType } from "#renderer/session/documents/document.ts"

export interface WorkspaceTarget {
  module: WorkspaceModule
  /** The id of the document or project. If undefined, the tab shows the module's home. */
  targetID?: string | undefined
  /** The path of a file in a LaTeX project. */
  targetPath?: string | undefined
  title?: string | undefined
  /** The type of a writing document, if it is known. */
  docType?: LambrekDocumentType | undefined
  /** Whether the tab shows a review of its target instead of the target. */
  manuscriptReview?: boolean | undefined
}

export interface WorkspaceTab extends WorkspaceTarget {
  id: string
  /** The time at which a tool last changed the target. A new value makes the tab reload. */
  revision?: number | undefined
  /** The compile job to follow. */
  jobID?: string | undefined
  pdfPage?: number | undefined
  /** The file and view mode of a LaTeX tab, stored for the next start. */
  place?: LatexPlace | undefined
  renamedFile?: RenamedFile | undefined
  dirty: boolean
  loading: boolean
  failed: boolean
}

/** A field that is set to undefined is cleared. */
export type TabChange = Partial<Omit<WorkspaceTab, "id">>

/** Stored links may use "word" for the writing module. */
export type GivenTarget = Omit<WorkspaceTarget, "module"> & { module: WorkspaceModule | "word" }

/** The operations of an open LaTeX tab, used for closing it and for deleting or reviewing its project. */
export interface WorkspaceEditor {
  dirty(): boolean
  /** Returns true if the text is saved. */
  save(): Promise<boolean>
  discard?(): void
  /** Returns true if the project can be deleted. */
  prepareDelete?(): Promise<boolean>
  prepareReview?(): Promise<boolean>
  applyReview?(outcome: unknown): boolean | Promise<boolean>
}

export const currentModuleName = <Name extends string>(name: Name | "word") => (name === "word" ? "writing" : name)

export const inLambrek = (target: GivenTarget): WorkspaceTarget => ({
  ...target,
  module: currentModuleName<WorkspaceModule>(target.module)
})

/** A document and its review have separate tabs. The files of one project share a tab. */
export const workspaceTargetKey = ({ module, targetID, manuscriptReview }: WorkspaceTarget) =>
  JSON.stringify([module, targetID || null, Boolean(manuscriptReview)])

/** The tab of a manuscript review has the same target, but doesn't edit it. */
export const editsLatexProject = (tab: WorkspaceTarget, projectID: string) =>
  tab.module === "latex" && tab.targetID === projectID && !tab.manuscriptReview
