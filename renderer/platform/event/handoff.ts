// The content that the panels beside a conversation can insert into its message box.

import type { WritingSelectionRequest } from "#common/bridge/tabs.ts"

/** The longest text that can be quoted from the LaTeX editor. */
export const latexSelectionLimit = 20_000

export interface LatexQuotedSelection {
  from: number
  to: number
  startLine: number
  endLine: number
  text: string
  /** The text around the selection. */
  context: string
  projectID: string
  projectTitle: string
  path: string
  version: string | number
}

/** A search hit, or a document that is being browsed. */
export type KnowledgeReference = { title: string; library: string } & (
  | { identifier: string; collection: string }
  | { kb: string; doc: string; folder?: string | undefined; page?: number | undefined }
)

export interface WordInput extends WritingSelectionRequest {
  sessionID: string | undefined
}

export interface LatexCompileFixRequest {
  sessionID: string | undefined
  action: string
  projectID: string
  projectTitle?: string | undefined
  path?: string | undefined
  engine?: string | undefined
  jobID?: string | undefined
  message?: string | undefined
  log?: string | undefined
  errors?: readonly { message: string }[] | undefined
  /** Whether this is still the project's latest failure. */
  isCurrent: () => boolean
}
