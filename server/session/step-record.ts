// Whether snapshots of the folder tell what a step of the agent has changed.

import { findAgentTool } from "#common/agent-tools.ts"
import type { Part } from "#common/message.ts"

/** Tools that aren't built in may write, unless a call says that it doesn't. */
export const canWrite = (tool: string) => findAgentTool(tool)?.changesFiles ?? true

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
