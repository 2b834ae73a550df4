import type { CloudErrorCode } from "#common/cloud/account.ts"

/** A failure that a caller can act on by its code. Some callers also read the messages, so these are fixed. */
export class QuorvelError extends Error {
  override readonly name = "QuorvelError"
  readonly code: CloudErrorCode
  /** Of the HTTP answer, when the service refused. 501 means that it does not offer this at all. */
  readonly status: number | undefined

  constructor(code: CloudErrorCode, message: string, options: ErrorOptions & { status?: number } = {}) {
    super(message, options)
    this.code = code
    this.status = options.status
  }
}
