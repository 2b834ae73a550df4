import type { CloudErrorCode } from "#common/cloud/account.ts"
import type { ToolFailureReason } from "#common/tool/tool-failure.ts"

/** An error that callers handle by its code or status, never by its message. */
export class QuorvelError extends Error {
  override readonly name = "QuorvelError"
  readonly code: CloudErrorCode
  /**
   * The HTTP status, if the service has refused the request, or would refuse it. 501 means that the service doesn't
   * offer the operation.
   */
  readonly status: number | undefined

  constructor(code: CloudErrorCode, message: string, options: ErrorOptions & { status?: number } = {}) {
    super(message, options)
    this.code = code
    this.status = options.status
  }

  /** Told to the user if a tool call has failed. */
  get reason(): ToolFailureReason {
    return REASONS[this.code] ?? "failed"
  }
}

/** The other errors have a message that tells more. */
const REASONS: Partial<Record<CloudErrorCode, ToolFailureReason>> = {
  login: "signedOut",
  network: "network",
  timeout: "timeout"
}
