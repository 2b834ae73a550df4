// The manuscript review operations of `api.quorvel`. The review product needs a cloud.

import type { DesktopResult as Result } from "#common/bridge/result.ts"
import { forAccount, request } from "#common/bridge/row.ts"
import type { LatexReviewRequest, ManuscriptReviewRecord, WordReviewRequest } from "#common/cloud/review.ts"

export type ReviewSection = "references" | "language" | "literature" | "reviewers" | "journals" | "comparison"

export const REVIEW_REQUESTS = {
  "quorvel.review.fromWord":
    forAccount<(review: WordReviewRequest) => Result<ManuscriptReviewRecord>>("quorvel-word-review-start"),
  "quorvel.review.fromLatex":
    forAccount<(review: LatexReviewRequest) => Result<ManuscriptReviewRecord>>("quorvel-latex-review-start"),
  /** Returns the latest review of that document. Asking for an unfinished review also continues it. */
  "quorvel.review.wordRecord":
    forAccount<(documentID: string, accountID: string) => Result<ManuscriptReviewRecord | null>>(
      "quorvel-word-review-record"
    ),
  "quorvel.review.latexRecord":
    forAccount<(projectID: string, accountID: string) => Result<ManuscriptReviewRecord | null>>(
      "quorvel-latex-review-record"
    ),
  "quorvel.review.task": request<(taskID: string) => Result<unknown>>("quorvel-review-task"),
  "quorvel.review.submit": request<(projectID: string) => Result<unknown>>("quorvel-review-submit"),
  "quorvel.review.section":
    request<(projectID: string, section: ReviewSection) => Result<unknown>>("quorvel-review-section")
}
