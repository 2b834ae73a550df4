// What the agent's task list tells about its work.

import { listOf, recordOf } from "#common/json.ts"

export const isEndedTodo = ({ status }: { readonly status?: unknown }) =>
  status === "completed" || status === "cancelled"

/** A part of an answer of either runtime. */
export interface AnswerPart {
  readonly type: string
  readonly text?: string
  /** The name of a called tool: `tool` in the first runtime, `name` in the second. */
  readonly tool?: string
  readonly name?: string
  readonly state?: { readonly input?: unknown }
}

/**
 * Whether an answer has words, and no calls but those that tick off the last tasks. Many models end a turn this way:
 * when they get the results of these calls, they have nothing to add.
 */
export function isClosingAnswer(parts: readonly AnswerPart[]) {
  const calls = parts.filter(({ type }) => type === "tool")
  return (
    calls.length > 0 &&
    calls.every(({ tool, name = tool, state }) => name === "todowrite" && endsAllTodos(state?.input)) &&
    parts.some(({ type, text = "" }) => type === "text" && text.trim() !== "")
  )
}

const endsAllTodos = (input: unknown) => listOf(recordOf(input)["todos"]).map(recordOf).every(isEndedTodo)
