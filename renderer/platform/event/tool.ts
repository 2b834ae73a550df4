// The data that the cards of the application's own tools send to the workbench.

import type { WorkspaceModule } from "#common/bridge/tabs.ts"
import type { JsonRecord } from "#common/json.ts"
import type { ProductLocation } from "#common/product.ts"

export type { WorkspaceModule }
export type ToolModule = WorkspaceModule | "knowledge" | "question"

export interface ToolEvent {
  sessionID?: string | undefined
  /** Unique for each tool call. */
  operationID?: string | undefined
  module: ToolModule
  title: string
  /** The call started a manuscript evaluation. */
  reviewMonitor?: boolean | undefined
  documentID?: string | undefined
  projectID?: string | undefined
  /** A file inside the project. */
  path?: string | undefined
  workspaceIntent?: "create" | "navigate" | "edit" | undefined
  taskID?: string | undefined
}

export interface ToolProgressEvent extends ToolEvent {
  module: WorkspaceModule
  status: "pending" | "running"
  steps: readonly string[]
}

export interface ToolResultEvent extends ToolEvent {
  summary?: ToolSummary | undefined
  knowledge?: KnowledgeResults | undefined
  /** The call created the document. */
  generated?: boolean | undefined
  /** The call started a long task that has not finished. */
  submitted?: boolean | undefined
  latexApplied?: boolean | undefined
  /** The compile job to follow. */
  jobID?: string | undefined
  pdfPage?: number | undefined
  renamedFile?: RenamedFile | undefined
  docType?: string | undefined
}

export interface RenamedFile {
  from: string
  to: string
}

export interface ToolSummary {
  fields: readonly { label: string; value: string }[]
  items: readonly string[]
  /** The number of all items, if `items` contains only some of them. */
  total?: number | undefined
  note?: string | undefined
}

/** What the agent has found in the knowledge bases. Unknown fields are empty strings. */
export interface KnowledgeResults {
  query: string
  items: readonly KnowledgePassage[]
  total: number
}

export interface KnowledgePassage {
  title: string
  excerpt: string
  truncated: boolean
  author: string
  source: string
  year: string
  identifier: string
}

export interface ScholarOpenEvent {
  location: ProductLocation
  sessionID?: string | undefined
  operationID?: string | undefined
  title?: string | undefined
  topic?: string | undefined
  /** The state of a roundtable, as reported by its tool. */
  preview?: JsonRecord | undefined
}
