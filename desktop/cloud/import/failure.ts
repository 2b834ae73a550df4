import { messageText } from "#common/native/message-text.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { RefusedError } from "#desktop/cloud/request/send.ts"

const REQUEST_TIMEOUT = 408
const TOO_LARGE = 413
const NOT_IMPLEMENTED = 501
const DISK_FULL = 507

/** Thrown if the service may have created something or not. The message tells the agent how to find out. */
export class UnconfirmedError extends Error {}

/** Returns whether the service has certainly created nothing. After a time-out or a server error, it may have. */
export function importRejected(error: unknown) {
  if (!(error instanceof QuorvelError)) return error instanceof RefusedError
  const { code, status } = error
  if (status === undefined) return code === "login"
  return (status >= 400 && status < 500 && status !== REQUEST_TIMEOUT) || [NOT_IMPLEMENTED, DISK_FULL].includes(status)
}

export const messageOf = (error: unknown, fallback = messageText("cloud.unknownFailure")) =>
  (error instanceof Error && error.message) || fallback

/** Replaces refusals by messages that tell the user what to do. */
export function explainRefusal(error: unknown) {
  const status = error instanceof QuorvelError ? error.status : undefined
  if (status === DISK_FULL) return new Error(messageText("cloud.full"), { cause: error })
  if (status === TOO_LARGE) {
    // The local services say what is too large. A web server in front of a cloud doesn't.
    const reason = messageOf(error).slice(`${messageText("cloud.refused", { status })}：`.length)
    return new Error(reason || messageText("cloud.tooLarge"), { cause: error })
  }
  if (status === NOT_IMPLEMENTED) return new Error(messageText("cloud.unsupported"), { cause: error })
  return error
}
