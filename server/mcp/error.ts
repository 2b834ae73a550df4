import { Effect, Schema } from "effect"
import { errorMessage } from "#server/runtime/error/text.ts"

/** Something that went wrong with a server: its start, a request, a sign-in. */
export class McpError extends Schema.TaggedError<McpError>()("MCP.Error", {
  message: Schema.String,
  cause: Schema.optionalKey(Schema.Defect())
}) {}

export class McpNotFoundError extends Schema.TaggedError<McpNotFoundError>()("MCP.NotFoundError", {
  name: Schema.String
}) {}

/** A call of the client library; the signal fires when the operation is interrupted. */
export const attempt = <A>(call: (signal: AbortSignal) => Promise<A>) =>
  Effect.tryPromise({ try: call, catch: (cause) => new McpError({ message: errorMessage(cause), cause }) })
