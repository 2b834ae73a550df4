import { createSignal } from "solid-js"
import type { QuestionAnswer, QuestionRequest } from "#common/question.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { serverErrorStatus } from "#renderer/sync/server/error.ts"
import { useSync } from "#renderer/sync/sync.ts"

/** Answers or dismisses a request, one attempt at a time. */
export function createQuestionReply(input: {
  request: () => QuestionRequest
  /** `hasArrived` is false when nobody waited for the answer any more. */
  onSettled: (hasArrived: boolean) => void
  onError: (error: unknown) => void
}) {
  const [sdk, sync] = [useSDK(), useSync()]
  const [sending, setSending] = createSignal(false)

  async function send(answers?: readonly QuestionAnswer[]) {
    if (sending()) return
    const [{ id: requestID, sessionID }, { question }, { session }] = [input.request(), sdk().api, sync()]
    let hasArrived = true
    setSending(true)
    try {
      await (answers ? question.reply({ sessionID, requestID, answers }) : question.reject({ sessionID, requestID }))
    } catch (error) {
      // With a 404 another window has answered it, or the server has restarted since it asked.
      if (serverErrorStatus(error) !== 404) {
        setSending(false)
        return input.onError(error)
      }
      hasArrived = false
    }
    input.onSettled(hasArrived)
    session.dropRequest(sessionID, requestID)
  }

  return { sending, reply: (answers: readonly QuestionAnswer[]) => send(answers), reject: () => send() }
}
