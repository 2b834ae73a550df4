// Defines and runs tools on this side of a model call.

import { Data, Effect, Schema } from "effect"
import type { JsonRecord } from "#common/json.ts"
import type { LLMEvent } from "#server/llm/event.ts"
import type { ToolCall } from "#server/llm/protocol/stream-lifecycle.ts"
import type { ToolDefinition } from "#server/llm/request.ts"
import { type ToolContent, ToolOutput, type ToolResultValue } from "#server/llm/tool-output.ts"
import { errorMessage } from "#server/runtime/error/text.ts"

/** An expected failure, which is reported to the model. Other errors are defects and end the answer. */
export class ToolFailure extends Data.TaggedError("LLM.ToolFailure")<{
  readonly message: string
  readonly error?: unknown
}> {}

type Outcome<A> = Effect.Effect<A, ToolFailure>

/**
 * `run` takes a call through `decode`, `execute`, `encode` and `toSettlement`, in this order. The
 * `any` defaults let tools with different inputs and outputs share one `Tools` record.
 */
export interface Tool<Input = any, Output = any> {
  /** The name is the tool's key in `Tools`. */
  readonly definition: Omit<ToolDefinition, "name">
  readonly decode: (input: unknown) => Outcome<Input>
  /**
   * Without it, the tool can still be offered to a model, but a call to it fails.
   */
  readonly execute: ((input: Input, call: { readonly id: string }) => Outcome<Output>) | undefined
  readonly encode: (output: Output) => Outcome<unknown>
  /**
   * Leaves out the events, because they need the tool's name, which is not known here.
   */
  readonly toSettlement: (parameters: Input, callID: string, output: unknown) => Omit<Settlement, "events">
}

type Tools = Readonly<Record<string, Tool>>

export interface Settlement {
  readonly result: ToolResultValue
  /**
   * Absent after a failure, and for untyped tools without output mappers.
   */
  readonly output?: ToolOutput
  readonly events: readonly LLMEvent[]
}

/** `toModelOutput` and `toStructuredOutput` receive the encoded output. */
interface Behaviour<Input, Output, Encoded> {
  readonly description: string
  readonly execute?: Tool<Input, Output>["execute"]
  readonly toModelOutput?: (call: {
    readonly parameters: Input
    readonly callID: string
    readonly output: Encoded
  }) => readonly ToolContent[]
  readonly toStructuredOutput?: (output: Encoded) => JsonRecord
}
interface TypedTool<Input, Output, Encoded> extends Behaviour<Input, Output, Encoded> {
  readonly parameters: Schema.Codec<Input, unknown>
  readonly success: Schema.Codec<Output, Encoded>
}
/** Input and output are not validated. */
interface UntypedTool extends Behaviour<unknown, unknown, unknown> {
  readonly jsonSchema: JsonRecord
  readonly outputSchema?: JsonRecord
}

function make<Input, Output, Encoded>(tool: TypedTool<Input, Output, Encoded>): Tool<Input, Output>
function make(tool: UntypedTool): Tool<unknown, unknown>
function make(tool: TypedTool<unknown, unknown, unknown> | UntypedTool): Tool {
  const { description, execute, toModelOutput, toStructuredOutput } = tool
  // Such a tool's value reaches the model as it is: 5 becomes `{ type: "json", value: 5 }`.
  // `ToolOutput.from` would wrap it as `{ value: 5 }` first.
  const hasPlainOutput = "jsonSchema" in tool && toModelOutput === undefined && toStructuredOutput === undefined
  const toSettlement: Tool["toSettlement"] = (parameters, callID, value) => {
    if (hasPlainOutput) return { result: typeof value === "string" ? { type: "text", value } : { type: "json", value } }
    // A missing mapper leaves its key out, so `from` derives that part from the value. If
    // `toModelOutput` returns content, the model gets this instead of the structured data, which
    // programs still find in `output`.
    const output = ToolOutput.from(value, {
      ...(toStructuredOutput && { data: toStructuredOutput(value) }),
      ...(toModelOutput && { content: toModelOutput({ parameters, callID, output: value }) })
    })
    return { result: ToolOutput.toResultValue(output), output }
  }

  if ("jsonSchema" in tool) {
    const { jsonSchema: inputSchema, outputSchema } = tool
    const definition = { description, inputSchema, ...(outputSchema && { outputSchema }) }
    return { definition, decode: Effect.succeed, execute, encode: Effect.succeed, toSettlement }
  }
  const { parameters, success } = tool
  // A mismatch with the schema becomes an ordinary failure, so the model reads what was wrong with
  // its input. The same holds for output that `success` cannot encode.
  const asFailure = Effect.mapError((error: Schema.SchemaError) => new ToolFailure({ message: error.message, error }))
  return {
    definition: { description, inputSchema: jsonSchemaOf(parameters), outputSchema: jsonSchemaOf(success) },
    // The input is JSON, so `toCodecJson` makes the codec accept the JSON form of its values.
    decode: (input) => asFailure(Schema.decodeUnknownEffect(Schema.toCodecJson(parameters))(input)),
    execute,
    encode: (output) => asFailure(Schema.encodeEffect(success)(output)),
    toSettlement
  }
}

/** Providers require an object at the top level, not a `$ref` to one. */
function jsonSchemaOf(codec: Schema.Top): JsonRecord {
  const { schema, definitions } = Schema.toJsonSchemaDocument(codec)
  // A codec with the identifier `Question` gives `$ref: "#/$defs/Question"`, and the definition of
  // that name becomes the root. Without a reference, the name looked up is `undefined`, which
  // finds nothing, so `schema` itself is used.
  const root = definitions[`${schema["$ref"]}`.replace("#/$defs/", "")] ?? schema
  // Nested or recursive types can still refer to definitions, so these are added if a reference
  // remains.
  return JSON.stringify(root).includes('"$ref"') ? { ...root, $defs: definitions } : root
}

const toDefinitions = (tools: Tools): readonly ToolDefinition[] =>
  Object.entries(tools).map(([name, { definition }]) => ({ name, ...definition }))

/** Runs a tool call. Failures become results too, so the model always gets one. */
function dispatch(tools: Tools, call: ToolCall): Effect.Effect<Settlement> {
  const { id, name } = call
  // `match` handles failures but not defects, so a defect passes through to the caller.
  return Effect.match(run(tools, call), {
    onSuccess: (settled) => ({ ...settled, events: [{ type: "tool-result", id, name, ...settled }] }),
    onFailure: ({ message, error }): Settlement => {
      const result = { type: "error" as const, value: message }
      const failed = { type: "tool-error" as const, id, name, message, ...(error !== undefined && { error }) }
      // The error event comes first, then the result that answers the call. Both carry the same
      // message.
      return { result, events: [failed, { type: "tool-result", id, name, result }] }
    }
  })
}

const run = Effect.fnUntraced(function* (tools: Tools, { id, name, input }: ToolCall) {
  // The name comes from the model, and one such as `toString` would otherwise be found on the
  // prototype and taken for a tool.
  if (!Object.hasOwn(tools, name)) return yield* new ToolFailure({ message: `Unknown tool: ${name}` })
  const { decode, execute, encode, toSettlement } = tools[name]!
  if (execute === undefined) return yield* new ToolFailure({ message: `Tool has no execute handler: ${name}` })
  const parameters = yield* decode(input)
  // Runs from the inside out: execute, encode, settle. An output mapper that throws in the last
  // step causes a defect, not a failure.
  return toSettlement(parameters, id, yield* encode(yield* execute(parameters, { id })))
})

export const ToolRuntime = { make, toDefinitions, dispatch }

/** The shape of a tool in a session. */
export interface LocalTool {
  readonly description: string
  readonly inputSchema: JsonRecord
  readonly execute: (input: unknown, call: { readonly id: string; readonly signal: AbortSignal }) => Promise<unknown>
}

export type LocalTools = Readonly<Record<string, LocalTool>>

/** Wraps a session's tools. Errors that they throw are reported to the model, and interruption aborts their signal. */
export function nativeTools(tools: LocalTools): Tools {
  // No output mappers are given, so a string reaches the model as text and other values as JSON.
  const wrap = ({ description, inputSchema, execute }: LocalTool) =>
    make({
      description,
      jsonSchema: inputSchema,
      execute: (input, { id }) =>
        Effect.tryPromise({
          try: (signal) => execute(input, { id, signal }),
          // Covers both a throw before there is a promise and a later rejection.
          catch: (error) => new ToolFailure({ message: errorMessage(error), error })
        })
    })
  return Object.fromEntries(Object.entries(tools).map(([name, tool]) => [name, wrap(tool)]))
}
