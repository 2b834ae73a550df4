// The pieces of an answer in Chat Completions. Servers copy the protocol from memory; what they get wrong is put right
// here, since a client that takes it literally would lose the whole answer.

import { isRecord, type JsonRecord } from "#common/json.ts"
import { type FinishReason } from "#server/llm/event.ts"
import { failureIn } from "#server/llm/protocol/told-failure.ts"
import { textIn } from "#server/llm/protocol/wire.ts"

/** With all that is not mentioned here as the server sent it. */
export const standardChunk = (chunk: unknown): JsonRecord => {
  if (!isRecord(chunk)) return { choices: [] }
  const error = failureIn(chunk)
  if (error !== undefined) return { error }
  // Some servers send an empty failure with every word.
  const { error: _, choices, ...rest } = chunk
  // The last chunk only counts tokens.
  return { ...rest, choices: Array.isArray(choices) ? choices.filter(isRecord).map(standardChoice) : [] }
}

/** Some servers send a whole message in place of its pieces, and an empty reason until there is one. */
const standardChoice = ({ message, delta = message, finish_reason: reason, ...rest }: JsonRecord) => ({
  index: 0,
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
