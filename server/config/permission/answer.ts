// Applies the user's answer to a permission request, also to other waiting requests.

import { Deferred, Effect, Exit } from "effect"
import type { PermissionReply } from "#common/records/permission.ts"
import type { WaitingList, WaitingRequest } from "#server/runtime/waiting.ts"

interface Request {
  readonly id: string
  readonly sessionID: string
}

interface Answer<Asked, E> {
  readonly reply: PermissionReply
  /** Whether a permanent approval also covers another request. */
  readonly isApproved: (request: Asked) => boolean
  readonly refusal: E
  /** The error for other requests. The user's feedback only belongs to one call. */
  readonly otherRefusal: E
  readonly announce: (request: Asked) => Effect.Effect<unknown>
}

/**
 * Completes a permission request. A refusal also ends all other waiting requests of the session. Listeners are notified
 * before the call continues.
 */
export function answerPermission<Asked extends Request, E>(
  waiting: WaitingList<Asked, void, E>,
  entry: WaitingRequest<Asked, void, E>,
  { reply, isApproved, refusal, otherRefusal, announce }: Answer<Asked, E>
) {
  const others = [...waiting.values()].filter(
    ({ request }) =>
      request.sessionID === entry.request.sessionID &&
      request !== entry.request &&
      (reply === "reject" || (reply === "always" && isApproved(request)))
  )
  const answeredEntries = [entry, ...others]
  for (const { request } of answeredEntries) waiting.delete(request.id)
  return Effect.forEach(
    answeredEntries,
    ({ request, answer }) => {
      const result = reply === "reject" ? Exit.fail(request === entry.request ? refusal : otherRefusal) : Exit.void
      return Effect.andThen(Effect.ignoreCause(announce(request), { log: "Error" }), Deferred.done(answer, result))
    },
    { discard: true }
  )
}
