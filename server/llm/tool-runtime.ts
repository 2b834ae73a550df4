// Runs the calls that a model leaves to us.

import { Effect } from "effect"
import { type JsonRecord } from "#common/json.ts"
import { type LLMEvent } from "#server/llm/event.ts"
import { type ToolCall } from "#server/llm/protocol/stream-lifecycle.ts"
import { type ToolDefinition } from "#server/llm/request.ts"
import { errorMessage } from "#server/runtime/error-text.ts"

export interface LocalTool {
  readonly description: string
  readonly inputSchema: JsonRecord
  readonly execute: (input: unknown, call: { readonly id: string; readonly signal: AbortSignal }) => Promise<unknown>
}

export type LocalTools = Readonly<Record<string, LocalTool>>

const toDefinitions = (tools: LocalTools): ReadonlyArray<ToolDefinition> =>
  Object.entries(tools).map(([name, { description, inputSchema }]) => ({ name, description, inputSchema }))

/** However the call ends, the model is told. Interruption aborts the tool. */
const dispatch = (tools: LocalTools, { id, name, input }: ToolCall): Effect.Effect<ReadonlyArray<LLMEvent>> => {
  const failed = (message: string, error?: unknown): ReadonlyArray<LLMEvent> => [
    { type: "tool-error", id, name, message, ...(error !== undefined && { error }) },
    { type: "tool-result", id, name, result: { type: "error", value: message } }
  ]
  if (!Object.hasOwn(tools, name)) return Effect.succeed(failed(`Unknown tool: ${name}`))
  return Effect.tryPromise({
    try: (signal) => tools[name]!.execute(input, { id, signal }),
    catch: (error) => error
  }).pipe(
    Effect.match({
      onFailure: (error) => failed(errorMessage(error), error),
      onSuccess: (value) => {
        const result = typeof value === "string" ? { type: "text" as const, value } : { type: "json" as const, value }
        return [{ type: "tool-result" as const, id, name, result }]
      }
    })
  )
}

export const ToolRuntime = { toDefinitions, dispatch }
