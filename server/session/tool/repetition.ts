// Finds calls that a model repeats although nothing new comes of them. It would go on until the account is empty.

import type { StoredMessage } from "#common/records/message.ts"

/** After how many repetitions the user is asked, each time. */
const repetitionLimit = 5

interface Call {
  readonly tool: string
  readonly input: unknown
}

interface FinishedCall extends Call {
  readonly output: string
}

/** Returns the calls since the user's last prompt. The output of one that has failed is its error. */
export const finishedCalls = (history: readonly StoredMessage[]): readonly FinishedCall[] =>
  history
    .slice(history.findLastIndex(({ info }) => info.role === "user") + 1)
    .flatMap(({ parts }) => parts)
    .flatMap((part) => {
      if (part.type !== "tool") return []
      const { tool, state } = part
      if (state.status === "error") return [{ tool, input: state.input, output: state.error }]
      return state.status === "completed" ? [{ tool, input: state.input, output: state.output }] : []
    })

/** Whether the user should decide if this call is made once more. */
export function isStuck(finished: readonly FinishedCall[], next: Call) {
  const call = callKey(next)
  const calls = finished.map((earlier) => ({ call: callKey(earlier), output: earlier.output }))
  if (calls.filter((earlier) => earlier.call === call).length < repetitionLimit) return false

  const known = new Set<string>()
  let newest = 0
  for (const [index, { call, output }] of calls.entries()) {
    const exchange = `${call}\n${output}`
    if (!known.has(exchange)) newest = index
    known.add(exchange)
  }
  const repetitions = calls.slice(newest).filter((earlier) => earlier.call === call).length
  return repetitions > 0 && repetitions % repetitionLimit === 0
}

const callKey = ({ tool, input }: Call) => `${tool} ${JSON.stringify(input)}`
