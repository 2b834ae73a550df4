import { Effect, Schema } from "effect"
import { isRecord } from "#common/json.ts"
import { TOOL_FAILURE_REASONS } from "#common/tool/tool-failure.ts"
import { errorMessage } from "#server/runtime/error/text.ts"

/** A server could not be started, or a request or sign-in failed. */
export class McpError extends Schema.TaggedError<McpError>()("MCP.Error", {
  message: Schema.String,
  /** Told to the user if a tool call has failed. */
  reason: Schema.optionalKey(Schema.Literals(TOOL_FAILURE_REASONS)),
  cause: Schema.optionalKey(Schema.Defect())
}) {}

export class McpNotFoundError extends Schema.TaggedError<McpNotFoundError>()("MCP.NotFoundError", {
  name: Schema.String
}) {}

/** Calls the client library. The signal fires when the operation is interrupted. */
export const tryMcpCall = <A>(call: (signal: AbortSignal) => Promise<A>) =>
  Effect.tryPromise({ try: call, catch: (cause) => new McpError({ message: reasonOf(cause), cause }) })

function reasonOf(cause: unknown) {
  // The client library gives its timeout in the error's data.
  const data = isProtocolError(cause) && cause.code === -32001 && isRecord(cause.data) ? cause.data : {}
  return typeof data["timeout"] === "number" ? timeoutMessage(data["timeout"]) : withoutErrorCode(errorMessage(cause))
}

interface ProtocolError extends Error {
  readonly code: number
  readonly data?: unknown
}

/** Checks the name, because importing the class would load the client library. */
export const isProtocolError = (cause: unknown): cause is ProtocolError =>
  cause instanceof Error && cause.name === "McpError"

/** Servers that are built with the library repeat the code in their own messages. */
export const withoutErrorCode = (message: string) => message.replace(/^(MCP error -?\d+: )+/, "")

export const timeoutMessage = (ms: number) =>
  `Timed out after ${ms} ms. "timeout" in the server's configuration allows it more.`
