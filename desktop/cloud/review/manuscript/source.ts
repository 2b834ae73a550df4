import type { ManuscriptReviewRecord } from "#common/cloud/review.ts"
import type { ReviewKind } from "#desktop/cloud/review/store.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

export interface ReviewSource {
  kind: ReviewKind
  title: string
  maxVersionLength: number
  /**
   * Returns the manuscript. Throws if it is no longer the version that the user has confirmed. `stop` cancels the
   * waiting.
   */
  readManuscript: (cloud: Cloud, record: ManuscriptReviewRecord, stop: AbortSignal) => Promise<Manuscript>
}

interface Manuscript {
  /** Also the name of the review product's project, so it has at most 200 characters. */
  title: string
  file: File
}

export const MAX_TITLE_LENGTH = 200
