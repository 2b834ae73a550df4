/*
 * Gives each failure of a writing operation a code for the page: a refusal carries its own, and
 * other errors are mapped by their status.
 */
import type { DesktopFailureCode } from "#common/bridge/result.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"

/** An error with a code for the page, thrown by operations on writing documents. */
export class WritingRefusal extends Error {
  readonly code: DesktopFailureCode

  constructor(code: DesktopFailureCode) {
    super(`The operation was refused as ${code}`)
    this.code = code
  }
}

const CODES_BY_STATUS = new Map<number | undefined, DesktopFailureCode>([
  [400, "invalid"],
  [403, "permission"],
  [404, "missing"],
  [409, "conflict"],
  [410, "missing"],
  [422, "invalid"]
])

/**
 * A `QuorvelError` with status 409 becomes "conflict". One with an unlisted status such as 500, or
 * any other thrown value, becomes "unavailable".
 */
export function writingFailureCode(error: unknown): DesktopFailureCode {
  if (error instanceof WritingRefusal) return error.code
  return (error instanceof QuorvelError && CODES_BY_STATUS.get(error.status)) || "unavailable"
}
