// Models whose agent loop runs at the provider, which calls back to have tools run and approved.

import type { LanguageModelV4 } from "@ai-sdk/provider"
import type { JsonRecord } from "#common/json.ts"

export interface WorkflowModel extends LanguageModelV4 {
  /** The model as one session has it. */
  readonly hostedBy: (host: WorkflowHost) => LanguageModelV4
}

/** Arguments are JSON texts. Neither function rejects. */
export interface WorkflowHost {
  readonly sessionID: string
  /** Names of tools that need no further approval; read anew for each request. */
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
