// The pieces of an answer in Chat Completions. Servers copy the protocol from memory; what they get wrong is put right
// here, since a client that takes it literally would lose the whole answer.

import { isRecord, type JsonRecord } from "#common/json.ts"
import { type FinishReason } from "#server/llm/event.ts"
import { textIn } from "#server/llm/protocol/wire.ts"

/** With all that is not mentioned here as the server sent it. */
export const standardChunk = (chunk: unknown): JsonRecord => {
  if (!isRecord(chunk)) return { choices: [] }
  const error = failureIn(chunk)
  if (error !== undefined) return { error }
  const { error: _, choices, ...rest } = chunk
  // The last chunk only counts tokens.
  return { ...rest, choices: Array.isArray(choices) ? choices.filter(isRecord).map(standardChoice) : [] }
}

/** Some servers forget the frame around a failure, others send an empty one with every word. */
const failureIn = ({ error, base_resp: state, choices, ...chunk }: JsonRecord) => {
  if (isRecord(error)) return failure(error)
  if (error) return failure({ ...chunk, message: textIn(error) ?? chunk["message"] })
  // MiniMax's place for it.
  if (isRecord(state) && state["status_code"])
    return failure({ message: state["status_msg"], code: state["status_code"] })
  return !choices && textIn(chunk["message"]) !== undefined ? failure(chunk) : undefined
}

const failure = ({ message, type, code }: JsonRecord) => ({
  message: textIn(message) ?? "The provider reported an error",
  type: textIn(type),
  code: typeof code === "number" ? code : textIn(code)
})

/** Some servers send a whole message in place of its pieces, and an empty reason until there is one. */
const standardChoice = ({ message, delta = message, finish_reason: reason, ...rest }: JsonRecord) => ({
  ...rest,
  delta: isRecord(delta) ? standardDelta(delta) : {},
  finish_reason: textIn(reason) ?? null
})

const standardDelta = ({ tool_calls: calls, ...said }: JsonRecord) => ({
  ...said,
  role: "assistant",
  ...(Array.isArray(calls) && { tool_calls: calls.filter(isRecord).map(standardCall) })
})

const standardCall = ({ function: called, ...rest }: JsonRecord) => {
  const { arguments: input, ...named } = isRecord(called) ? called : {}
  return { ...rest, function: { ...named, arguments: isRecord(input) ? JSON.stringify(input) : input } }
}

/** By the server's own word for it. */
export const finishReasons: Partial<Record<string, FinishReason>> = {
  stop: "stop",
  length: "length",
  model_context_window_exceeded: "length",
  content_filter: "content-filter",
  sensitive: "content-filter",
  tool_calls: "tool-calls",
  function_call: "tool-calls",
  abort: "error",
  error: "error",
  insufficient_system_resource: "error",
  network_error: "error"
}
