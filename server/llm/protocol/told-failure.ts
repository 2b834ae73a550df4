// A failure that a server reports within its answer. Every gateway has a place of its own for it.

import { isRecord, type JsonRecord } from "#common/json.ts"
import { textIn } from "#server/llm/protocol/wire.ts"

/** Nothing for an event that belongs to the answer. */
export function failureIn({ error, base_resp: state, choices, ...event }: JsonRecord) {
  if (isRecord(error)) return failure(error)
  if (error) return failure({ ...event, message: textIn(error) ?? event["message"] })
  // MiniMax's place for it.
  if (isRecord(state) && state["status_code"]) {
    return failure({ message: state["status_msg"], code: state["status_code"] })
  }
  // iFlytek reports its successes too.
  const isFailure = !choices && event["code"] !== 0 && textIn(event["message"]) !== undefined
  return isFailure ? failure(event) : undefined
}

const failure = ({ message, type, code }: JsonRecord) => ({
  message: textIn(message) ?? "The provider reported an error",
  type: textIn(type),
  code: typeof code === "number" ? code : textIn(code)
})
