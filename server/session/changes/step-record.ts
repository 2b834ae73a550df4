// Tells whether snapshots have recorded the file changes of a step.

import type { Part } from "#common/records/message.ts"
import { findAgentTool } from "#common/tool/agent-tools.ts"

/** Whether a tool can change files. Assumed for tools that aren't built in. */
export const canWrite = (tool: string) => findAgentTool(tool)?.changesFiles ?? true

/** Whether the calls of an answer may have changed files that no patch lists: its snapshots were off or failed. */
export function lacksRecord(parts: readonly Part[]) {
  // Earlier versions stored the user's shell commands without a step, and took no snapshots for them.
  const hasSnapshot = parts.some((part) => part.type === "step-start" && part.snapshot)
  return !hasSnapshot && parts.some(mayHaveWritten)
}

const mayHaveWritten = (part: Part) =>
  part.type === "tool" &&
  canWrite(part.tool) &&
  part.metadata?.["providerExecuted"] !== true &&
  part.metadata?.["changesFiles"] !== false &&
  (part.state.status === "completed" || Object.keys(part.state.input).length > 0)
