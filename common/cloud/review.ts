// Manuscript reviews: the request of a page, and the record with the progress of the review.

export const REVIEW_PHASES = [
  "preparing",
  "uploading",
  "parsing",
  "submitting",
  "reviewing",
  "completed",
  "failed",
  /** It is unknown whether the last step has succeeded. */
  "unconfirmed"
] as const

export type ReviewPhase = (typeof REVIEW_PHASES)[number]

export interface ManuscriptReviewRecord {
  /** A UUID, which the page reuses for a retry. */
  requestID: string
  /** The id of the LaTeX project or the writing document. */
  documentID: string
  accountID: string
  backend: string
  /** The address of the review product. */
  orrinford: string
  title: string
  goal: string
  sourceVersion: string
  phase: ReviewPhase
  createdAt: string
  /** The ids in the review product, once they are known. */
  projectID?: string
  parseTaskID?: string
  taskID?: string
  /** The reason of a failure, in the words of the client. */
  reason?: string
  /** When the review was submitted to the product. From then on it may have cost something. */
  submittedAt?: string
  billing?: ReviewBilling
  /** Read by `reviewReportModel`. */
  report?: unknown
  reportMarkdown?: string
}

export interface ReviewBilling {
  billing_status: "pending" | "settled"
  /** A decimal number. */
  coins_charged: string | null
}

interface ReviewRequest {
  accountID: string
  goal: string
  requestID: string
  /** The user has confirmed the costs. */
  confirmed: boolean
}

export interface LatexReviewRequest extends ReviewRequest {
  projectID: string
  /** The open file with its version. */
  path: string
  expectedVersion: number
}

export interface WordReviewRequest extends ReviewRequest {
  documentID: string
  expectedUpdatedAt: string
}

export const isReviewRunning = ({ phase }: Pick<ManuscriptReviewRecord, "phase">) =>
  phase !== "completed" && phase !== "failed"
