// Finds an error that a server reports within its answer. Gateways put it in different places.

import { isRecord, type JsonRecord } from "#common/json.ts"
import { textIn } from "#server/llm/protocol/wire.ts"

/** Returns undefined if the event is no error. */
export function failureIn({ error, base_resp: state, choices, ...event }: JsonRecord) {
  if (isRecord(error)) return failure(error)
  if (error) return failure({ ...event, message: textIn(error) ?? event["message"] })
  // MiniMax reports errors here.
  if (isRecord(state) && state["status_code"]) {
    return failure({ message: state["status_msg"], code: state["status_code"] })
  }
  // iFlytek sends a code and message with successful chunks too, with code 0.
  const isFailure = !choices && event["code"] !== 0 && textIn(event["message"]) !== undefined
  return isFailure ? failure(event) : undefined
}

const failure = ({ message, type, code }: JsonRecord) => ({
  message: textIn(message) ?? "The provider reported an error",
  type: textIn(type),
  code: typeof code === "number" ? code : textIn(code)
})
