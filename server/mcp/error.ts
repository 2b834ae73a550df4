import { Effect, Schema } from "effect"
import { errorMessage } from "#server/runtime/error/text.ts"

/** A server could not be started, or a request or sign-in failed. */
export class McpError extends Schema.TaggedError<McpError>()("MCP.Error", {
  message: Schema.String,
  cause: Schema.optionalKey(Schema.Defect())
}) {}

export class McpNotFoundError extends Schema.TaggedError<McpNotFoundError>()("MCP.NotFoundError", {
  name: Schema.String
}) {}

/** Calls the client library. The signal fires when the operation is interrupted. */
export const attempt = <A>(call: (signal: AbortSignal) => Promise<A>) =>
  Effect.tryPromise({ try: call, catch: (cause) => new McpError({ message: errorMessage(cause), cause }) })
