// The user's answer to a call that waits for permission, and what it means for the others that wait.

import { Deferred, Effect, Exit } from "effect"
import type { PermissionReply } from "#common/permission.ts"
import type { Waiting, WaitingList } from "#server/runtime/waiting.ts"

interface Request {
  readonly id: string
  readonly sessionID: string
}

interface Answer<Asked, E> {
  readonly reply: PermissionReply
  /** Whether what was approved for good covers another request too. */
  readonly isApproved: (request: Asked) => boolean
  readonly refusal: E
  /** For the others: what the user has said with her refusal was said about one call. */
  readonly otherRefusal: E
  readonly announce: (request: Asked) => Effect.Effect<unknown>
}

/** A refusal ends every call of the session that waits. First everybody hears of the answer, then the call goes on. */
export function answerAsk<Asked extends Request, E>(
  waiting: WaitingList<Asked, void, E>,
  ask: Waiting<Asked, void, E>,
  { reply, isApproved, refusal, otherRefusal, announce }: Answer<Asked, E>
) {
  const others = [...waiting.values()].filter(
    ({ request }) =>
      request.sessionID === ask.request.sessionID &&
      request !== ask.request &&
      (reply === "reject" || (reply === "always" && isApproved(request)))
  )
  const settled = [ask, ...others]
  for (const { request } of settled) waiting.delete(request.id)
  return Effect.forEach(
    settled,
    ({ request, answer }) => {
      const result = reply === "reject" ? Exit.fail(request === ask.request ? refusal : otherRefusal) : Exit.void
      return Effect.andThen(Effect.ignoreCause(announce(request), { log: "Error" }), Deferred.done(answer, result))
    },
    { discard: true }
  )
}
