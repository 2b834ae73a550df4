// Finds tools that keep failing. The product's tools return refusals as normal results, and a model may repeat the same
// failing call endlessly.

import type { ModelMessage, ToolResultPart } from "ai"
import { isRecord, type JsonRecord, parseJson } from "#common/json.ts"
import { isSystemReminder } from "#server/config/prompt-text.ts"

const maxFailures = 3

const hasStartedTask = ({ task_id }: JsonRecord) => typeof task_id === "string"

/** The tools that are watched, and how to recognise a success of each. */
const watchedTools = new Map<string, (result: JsonRecord) => boolean>([
  [
    "quorvel_latex_edit",
    ({ ok, batch_id, replayed, withdrawn_count }) =>
      ok === true &&
      ((typeof batch_id === "string" && replayed !== true) ||
        (typeof withdrawn_count === "number" && withdrawn_count > 0))
  ],
  ["quorvel_writing_agent", hasStartedTask],
  ["quorvel_writing_image", hasStartedTask]
])

/** Whether the result is a success of a tool that is watched. */
export const hasSucceeded = (tool: string, output: string) => watchedTools.get(tool)?.(parseRecord(output)) === true

/** The tools that have failed three times since the user's last message, with no success in between. */
export function repeatedQuorvelToolFailure(messages: readonly ModelMessage[]): readonly string[] {
  const failures = new Map<string, number>()
  /** By call id: the tool that a malformed call was meant for. */
  const intendedTools = new Map<string, string>()

  for (const { content } of messages.slice(messages.findLastIndex(isQuestion) + 1)) {
    for (const part of typeof content === "string" ? [] : content) {
      if (part.type === "tool-call" && part.toolName === "invalid" && isRecord(part.input)) {
        intendedTools.set(part.toolCallId, `${part.input["tool"]}`.toLowerCase())
      }
      if (part.type !== "tool-result") continue
      const tool = intendedTools.get(part.toolCallId) ?? part.toolName
      const isSuccess = watchedTools.get(tool)
      if (isSuccess === undefined) continue
      const result = recordIn(part.output)
      const isMalformed = intendedTools.has(part.toolCallId) || failsSchema(part.output)
      if (isMalformed || isRefusal(result)) failures.set(tool, (failures.get(tool) ?? 0) + 1)
      else if (isSuccess(result)) failures.delete(tool)
    }
  }
  return [...failures].filter(([, count]) => count >= maxFailures).map(([tool]) => tool)
}

/** Tells the model why it no longer has these tools. */
export const withdrawalNote = (tools: readonly string[]) =>
  `${tools.join(", ")} failed ${maxFailures} times and cannot be called again until the user writes. Do not work around it. Tell the user what you tried, what the error was, and what is left undone.`

/** Whether the user wrote any of the message. */
function isQuestion({ role, content }: ModelMessage) {
  if (role !== "user") return false
  const texts =
    typeof content === "string" ? [content] : content.flatMap((part) => (part.type === "text" ? part.text : []))
  return texts.length === 0 || texts.some((text) => !isSystemReminder(text))
}

/**
 * Whether the arguments didn't match the tool's schema. Each tool checks that itself, so such a call never goes to
 * "invalid".
 */
const failsSchema = (output: ToolResultPart["output"]) =>
  output.type === "error-text" && output.value.includes("tool was called with invalid arguments")

const isRefusal = ({ ok, code }: JsonRecord) => ok !== true && typeof code === "string"

const recordIn = (output: ToolResultPart["output"]) => parseRecord("value" in output ? output.value : undefined)

function parseRecord(value: unknown): JsonRecord {
  const parsed = typeof value === "string" ? parseJson(value) : value
  return isRecord(parsed) ? parsed : {}
}
