import type { ManuscriptReviewRecord } from "#common/cloud/review.ts"
import type { ReviewKind } from "#desktop/cloud/review/store.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

export interface ReviewSource {
  kind: ReviewKind
  title: string
  maxVersionLength: number
  /** The manuscript, if it is still what the user has asked to be reviewed. Stopping ends the waiting for it. */
  snapshot: (cloud: Cloud, record: ManuscriptReviewRecord, stop: AbortSignal) => Promise<Manuscript>
}

interface Manuscript {
  /** At most 200 characters, as the name of the review product's project. */
  title: string
  file: File
}

export const MAX_TITLE_LENGTH = 200
