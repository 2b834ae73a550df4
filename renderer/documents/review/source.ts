// What a review knows of its document, which an open tab tells.

import type { QuorvelApi } from "#common/bridge.ts"
import type { DesktopResult } from "#common/bridge/result.ts"
import type { ManuscriptReviewRecord } from "#common/cloud/review.ts"

export interface ManuscriptReviewSource {
  document: ReviewedDocument
  /** The same for every tab of one document, for one account and backend. */
  identity: string
  /** False with local services, which have no review product. */
  supported: boolean
  title(): string
  /** The document's tab is the one on screen. */
  active(): boolean
  /** Of the text that a review started now would examine. */
  sourceVersion(): string
  /** Whether it has changed since a review of that version began. */
  isChangedSince(sourceVersion: string): boolean
  /** Saves. True when the stored text is the one on the screen, and nothing else is under way. */
  prepare(): Promise<boolean>
  /** Keeps the document from being compiled by itself until the answered function is called. */
  pause(): () => void
  /** The newest review of the document. */
  restore(): Promise<DesktopResult<ManuscriptReviewRecord | null>>
  /** A repeated request id answers the review that it has begun. */
  start(goal: string, requestID: string): Promise<DesktopResult<ManuscriptReviewRecord>>
}

export interface ReviewedDocument {
  module: "latex"
  targetID: string
}

export type LatexReviewBridge = Pick<QuorvelApi["review"], "fromLatex" | "latexRecord">
