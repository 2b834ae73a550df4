// Whether snapshots of the folder tell what a step of the agent has changed.

import type { Part } from "#common/message.ts"

/** Every other tool may write, unless it says that it doesn't. The steps of a subagent record what it changes. */
const readOnlyTools = new Set([
  "glob",
  "grep",
  "invalid",
  "list_mcp_resource_templates",
  "list_mcp_resources",
  "lsp",
  "plan_exit",
  "question",
  "read",
  "read_mcp_resource",
  "skill",
  "StructuredOutput",
  "task",
  "todowrite",
  "webfetch",
  "websearch"
])

export const canWrite = (tool: string) => !readOnlyTools.has(tool)

/** Whether the calls of an answer may have changed files that no patch lists: its snapshots were off or failed. */
export function lacksRecord(parts: readonly Part[]) {
  const starts = parts.filter((part) => part.type === "step-start")
  // A line that the user has run herself is no step, and is not taken back.
  return starts.length > 0 && parts.some(mayHaveWritten) && starts.every((part) => !part.snapshot)
}

const mayHaveWritten = (part: Part) =>
  part.type === "tool" &&
  canWrite(part.tool) &&
  part.metadata?.["providerExecuted"] !== true &&
  part.metadata?.["changesFiles"] !== false &&
  (part.state.status === "completed" || Object.keys(part.state.input).length > 0)
