import type { CloudErrorCode } from "#common/cloud/account.ts"

/** An error that callers handle by its code. Some callers also match the message, so don't change the messages. */
export class QuorvelError extends Error {
  override readonly name = "QuorvelError"
  readonly code: CloudErrorCode
  /**
   * The HTTP status, if the service has refused the request. 501 means that the service doesn't offer the operation.
   */
  readonly status: number | undefined

  constructor(code: CloudErrorCode, message: string, options: ErrorOptions & { status?: number } = {}) {
    super(message, options)
    this.code = code
    this.status = options.status
  }
}
