// The operations of `api.quorvel` on reviews. The review product needs a cloud.

import type { DesktopResult as Result } from "#common/bridge/result.ts"
import { forAccount, request } from "#common/bridge/row.ts"
import type { LatexReviewRequest, ManuscriptReviewRecord, WordReviewRequest } from "#common/cloud/review.ts"

export type ReviewSection = "references" | "language" | "literature" | "reviewers" | "journals" | "comparison"

export const REVIEW_REQUESTS = {
  "quorvel.review.fromWord":
    forAccount<(review: WordReviewRequest) => Result<ManuscriptReviewRecord>>("quorvel-word-review-start"),
  "quorvel.review.fromLatex":
    forAccount<(review: LatexReviewRequest) => Result<ManuscriptReviewRecord>>("quorvel-latex-review-start"),
  /** The newest of that document. An unfinished review goes on by being asked for. */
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
