import { createSignal } from "solid-js"
import type { QuestionAnswer, QuestionRequest } from "#common/records/question.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { serverErrorStatus } from "#renderer/sync/server/error.ts"
import { useSync } from "#renderer/sync/sync.ts"

/** Sends the answer or the dismissal of a question, one request at a time. */
export function createQuestionReply(input: {
  request: () => QuestionRequest
  /** `hasArrived` is false if the server no longer waited for an answer. */
  onSettled: (hasArrived: boolean) => void
  onError: (error: unknown) => void
}) {
  const sdk = useSDK()
  const sync = useSync()
  const [sending, setSending] = createSignal(false)

  async function send(answers?: readonly QuestionAnswer[]) {
    if (sending()) return
    const { id: requestID, sessionID } = input.request()
    const { question } = sdk().api
    const { session } = sync()
    let hasArrived = true
    setSending(true)
    try {
      await (answers ? question.reply({ sessionID, requestID, answers }) : question.reject({ sessionID, requestID }))
    } catch (error) {
      // 404: another window has answered, or the server has restarted since the question.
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
