import { messageText } from "#common/native/message-text.ts"
import { isDiskFullError } from "#common/node/full-disk.ts"

const STATUSES = {
  invalid: 400,
  invalid_grant: 400,
  unauthorized: 401,
  forbidden: 403,
  not_found: 404,
  conflict: 409,
  too_large: 413,
  /** Only a newer version of the app can read the data. */
  newer_data: 426,
  internal: 500,
  unavailable: 501,
  storage: 507
} as const

const SQLITE_FULL = 13

/** An error response that a route returns on purpose. Any other error is logged and answered as "internal". */
export class HttpError extends Error {
  readonly code: keyof typeof STATUSES

  constructor(code: keyof typeof STATUSES, message: string, options?: ErrorOptions) {
    super(message, options)
    this.code = code
  }

  response() {
    return Response.json({ error: this.code, message: this.message }, { status: STATUSES[this.code] })
  }
}

/** Returns a clear error if the disk is full, and undefined for all other errors. */
export function storageFailure(error: unknown) {
  const isFull = isDiskFullError(error) || (error as { errcode?: number } | undefined)?.errcode === SQLITE_FULL
  return isFull ? new HttpError("storage", messageText("local.notStored")) : undefined
}
