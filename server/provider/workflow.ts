// Models whose agent loop runs on the provider's side. The provider calls back to run tools and to ask for approval.

import type { LanguageModelV4 } from "@ai-sdk/provider"
import type { JsonRecord } from "#common/json.ts"

export interface WorkflowModel extends LanguageModelV4 {
  /** Returns the model for one session. */
  readonly hostedBy: (host: WorkflowHost) => LanguageModelV4
}

/** Arguments are JSON strings. Neither function rejects. */
export interface WorkflowHost {
  readonly sessionID: string
  /** Names of tools that need no further approval. Read again for each request. */
  readonly approved: string[]
  readonly execute: (name: string, args: string, requestID: string) => Promise<WorkflowResult>
  readonly approve: (calls: readonly WorkflowCall[]) => Promise<{ readonly approved: boolean }>
}

export interface WorkflowCall {
  readonly name: string
  readonly args: string
}

export interface WorkflowResult {
  readonly result: string
  readonly error?: string
  readonly metadata?: JsonRecord
  readonly title?: string
}

export const isWorkflowModel = (model: LanguageModelV4): model is WorkflowModel => "hostedBy" in model
