// Finds calls that a model repeats although nothing new comes of them. It would go on until the account is empty.

import type { StoredMessage } from "#common/message.ts"

/** After how many repetitions the user is asked, each time. */
const patience = 5

/** Whether the user should decide if this call is made once more. */
export function isStuck(history: readonly StoredMessage[], tool: string, input: unknown) {
  const question = history.findLastIndex(({ info }) => info.role === "user")
  const calls = history
    .slice(question + 1)
    .flatMap(({ parts }) => parts)
    .flatMap((part) =>
      // Calls that fail are counted by the loop.
      part.type === "tool" && part.tool !== "invalid" && part.state.status === "completed"
        ? [{ call: callKey(part.tool, part.state.input), output: part.state.output }]
        : []
    )
  const call = callKey(tool, input)
  if (calls.filter((earlier) => earlier.call === call).length < patience) return false

  const known = new Set<string>()
  let newest = 0
  for (const [index, { call, output }] of calls.entries()) {
    const exchange = `${call}\n${output}`
    if (!known.has(exchange)) newest = index
    known.add(exchange)
  }
  const repetitions = calls.slice(newest).filter((earlier) => earlier.call === call).length
  return repetitions > 0 && repetitions % patience === 0
}

const callKey = (tool: string, input: unknown) => `${tool} ${JSON.stringify(input)}`
