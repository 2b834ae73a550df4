// Turns a declaration into a tool that checks its arguments, traces each call and truncates long output.

import { Effect, Schema } from "effect"
import type { AgentToolName } from "#common/tool/agent-tools.ts"
import {
  InvalidArgumentsError,
  type RawTool,
  type Tool,
  type ToolContext,
  type ToolInfo,
  type ToolParameters,
  type ToolResult
} from "#server/tool/tool.ts"
import { Truncate } from "#server/tool/truncate.ts"

/** Declares a built-in tool. `init` provides the tool's services and runs once. */
export const define = <P extends ToolParameters, R>(id: AgentToolName, init: Effect.Effect<ToolInfo<P>, never, R>) =>
  defineCustom(id, init)

/** Declares a tool that the user or a plugin has written. */
export const defineCustom = <P extends ToolParameters, R>(
  id: string,
  init: Effect.Effect<ToolInfo<P>, never, R>
): Effect.Effect<Tool, never, R | Truncate> =>
  Effect.gen(function* () {
    const truncate = yield* Truncate
    return makeTool(id, yield* init, (result, context) =>
      "truncated" in result.metadata ? Effect.succeed(result) : truncateResult(truncate, result, context)
    )
  })

/** Declares a tool of an MCP server. Always truncates its output, even if its metadata says that this is done. */
export const defineRaw = <P extends ToolParameters, Answer extends object>(
  id: string,
  { convert, ...info }: ToolInfo<P, Answer> & { readonly convert: (answer: Answer) => ToolResult }
): Effect.Effect<RawTool<Answer>, never, Truncate> =>
  Effect.map(Truncate, (truncate) => ({
    ...makeTool(id, info, Effect.succeed),
    convert: (result, context) => Effect.suspend(() => truncateResult(truncate, convert(result), context))
  }))

function makeTool<P extends ToolParameters, Result>(
  id: string,
  info: ToolInfo<P, Result>,
  finish: (result: Result, context: ToolContext) => Effect.Effect<Result>
): Tool<Result> {
  const argumentsError = (error: Schema.SchemaError) =>
    new InvalidArgumentsError({ tool: id, detail: info.formatValidationError?.(error) ?? error.message })
  return {
    ...info,
    id,
    // A getter, because some descriptions contain the current date.
    get description() {
      return info.description
    },
    execute: (input, context) =>
      Schema.decodeUnknownEffect(info.parameters)(input, { errors: "all" }).pipe(
        Effect.mapError(argumentsError),
        Effect.flatMap((args) => info.execute(args, context)),
        Effect.flatMap((result) => finish(result, context)),
        Effect.withSpan("Tool.execute", { attributes: spanAttributes(id, context) }),
        Effect.orDie
      )
  }
}

const truncateResult = (truncate: Truncate["Service"], result: ToolResult, { rules }: ToolContext) =>
  Effect.map(truncate.output(result.output, {}, { permission: rules }), ({ content, ...outcome }) => ({
    ...result,
    output: content,
    metadata: { ...result.metadata, ...outcome }
  }))

const spanAttributes = (id: string, { sessionID, messageID, callID }: ToolContext) => ({
  "tool.name": id,
  "session.id": sessionID,
  "message.id": messageID,
  ...(callID !== undefined && { "tool.call_id": callID })
})
