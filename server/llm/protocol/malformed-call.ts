// Small models write tool calls that their server can't read. Ollama and llama.cpp report that as a failure of the
// answer. But it is the model that has to learn of it, so that it writes the call again.

import type { JsonRecord } from "#common/json.ts"

/** The type of this failure. llama.cpp has none of its own for it. */
export const malformedCall = "malformed_tool_call"

/** What llama.cpp says of a text that doesn't have the form which the model's template prescribes. */
const unexpectedOutput =
  /^got exception: Unexpected empty grammar stack|The model produced output that does not match the expected/

export const isMalformedCall = ({ type, message }: JsonRecord) =>
  type === malformedCall || unexpectedOutput.test(`${message}`)

/** The end of an answer with a call of the tool "invalid", which tells the model what the server said. */
export function toInvalidCall({ message }: JsonRecord) {
  const called = { name: "invalid", arguments: JSON.stringify({ error: message }) }
  const call = { id: `call_${crypto.randomUUID()}`, type: "function", function: called }
  return { choices: [{ delta: { tool_calls: [call] }, finish_reason: "tool_calls" }] }
}
