// A manuscript review: what a page asks for, and the record by which it follows the review.

export const REVIEW_PHASES = [
  "preparing",
  "uploading",
  "parsing",
  "submitting",
  "reviewing",
  "completed",
  "failed",
  /** A step whose outcome could not be confirmed. */
  "unconfirmed"
] as const

export type ReviewPhase = (typeof REVIEW_PHASES)[number]

export interface ManuscriptReviewRecord {
  /** A UUID, which the page keeps for a retry. */
  requestID: string
  /** The LaTeX project's id, or the writing document's. */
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
  /** The review product's ids, once they are known. */
  projectID?: string
  parseTaskID?: string
  taskID?: string
  /** Why it has failed, in the client's words. */
  reason?: string
  /** When the review was asked of the product, which may have cost something. */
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
  /** The user has agreed to what it costs. */
  confirmed: boolean
}

export interface LatexReviewRequest extends ReviewRequest {
  projectID: string
  /** The open file and its version. */
  path: string
  expectedVersion: number
}

export interface WordReviewRequest extends ReviewRequest {
  documentID: string
  expectedUpdatedAt: string
}

export const isReviewRunning = ({ phase }: Pick<ManuscriptReviewRecord, "phase">) =>
  phase !== "completed" && phase !== "failed"
