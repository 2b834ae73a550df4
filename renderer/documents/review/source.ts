// The document that a review examines, as provided by its open tab.

import type { QuorvelApi } from "#common/bridge/bridge.ts"
import type { DesktopResult } from "#common/bridge/result.ts"
import type { ManuscriptReviewRecord } from "#common/cloud/review.ts"

export interface ManuscriptReviewSource {
  document: ReviewedDocument
  /** Identical for all tabs of one document, and different per account and backend. */
  identity: string
  /** False with the local services, which can't review manuscripts. */
  supported: boolean
  title(): string
  /** Whether the document's tab is the visible one. */
  active(): boolean
  /** The version of the text that a review would examine if it started now. */
  sourceVersion(): string
  /** Whether the text has changed since that version. */
  isChangedSince(sourceVersion: string): boolean
  /** Saves the document. Returns true if the stored text is the visible one and no other operation is running. */
  prepare(): Promise<boolean>
  /** Stops automatic compiles until the returned function is called. */
  pause(): () => void
  /** Returns the latest review of the document. */
  restore(): Promise<DesktopResult<ManuscriptReviewRecord | null>>
  /** Starts a review. Repeating a request id returns the review that it has already started. */
  start(goal: string, requestID: string): Promise<DesktopResult<ManuscriptReviewRecord>>
}

export interface ReviewedDocument {
  module: "latex"
  targetID: string
}

export type LatexReviewBridge = Pick<QuorvelApi["review"], "fromLatex" | "latexRecord">
