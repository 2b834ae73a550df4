// The errors of tool calls, and the reasons that the user is told.

import { Schema } from "effect"
import { isRecord } from "#common/json.ts"
import { isToolFailureReason, TOOL_FAILURE_REASONS, type ToolFailureReason } from "#common/tool/tool-failure.ts"
import { diskFullMessage } from "#server/runtime/file/disk-full.ts"

/** A failure that a tool expects. The message is for the model, and the reason for the user. */
export class ToolCallError extends Schema.TaggedError<ToolCallError>()("ToolCallError", {
  reason: Schema.Literals(TOOL_FAILURE_REASONS),
  message: Schema.String
}) {}

/** Returns the error's own reason, or finds it by the code of the system error that has caused it. */
export function failureReason(error: unknown): ToolFailureReason {
  if (!isRecord(error)) return "failed"
  const { reason, code, name, cause } = error
  if (isToolFailureReason(reason)) return reason
  if (diskFullMessage(error) !== undefined) return "diskFull"
  return reasonsByCode.get(code) ?? reasonsByCode.get(name) ?? failureReason(cause)
}

const reasonsByCode = new Map<unknown, ToolFailureReason>([
  ["ENOENT", "notFound"],
  ["EEXIST", "exists"],
  ["EACCES", "noAccess"],
  ["EPERM", "noAccess"],
  ["EROFS", "noAccess"],
  ["EBUSY", "inUse"],
  ["ECONNREFUSED", "network"],
  ["ECONNRESET", "network"],
  ["EAI_AGAIN", "network"],
  ["EHOSTUNREACH", "network"],
  ["ENETUNREACH", "network"],
  ["ENOTFOUND", "network"],
  ["ETIMEDOUT", "timeout"],
  ["UND_ERR_CONNECT_TIMEOUT", "timeout"],
  ["TimeoutError", "timeout"],
  // The code of the MCP client library.
  [-32001, "timeout"],
  ["AbortError", "aborted"]
])
