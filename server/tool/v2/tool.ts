// A tool of the second runtime: typed on both sides, with data for clients and a text for the model.

import { Effect, Schema } from "effect"
import type { JsonRecord } from "#common/json.ts"
import type { ToolDefinition } from "#server/llm/request.ts"
import { type ToolContent, ToolOutput } from "#server/llm/tool-output.ts"
import { ToolFailure } from "#server/llm/tool-runtime.ts"
import { fromSchema } from "#server/tool/schema.ts"

/** Which call a tool works for. */
export interface ToolContextV2 {
  readonly sessionID: string
  readonly agent: string
  /** The message that holds the call. */
  readonly assistantMessageID: string
  /** The model's own name for the call. */
  readonly toolCallID: string
  /** Shows who watches how far the call is. Each time is stored, so it should be seldom and short. */
  readonly progress?: (structured: JsonRecord) => Effect.Effect<unknown>
}

type ModelPart =
  | { readonly type: "text"; readonly text: string }
  /** `data` is in Base64. */
  | { readonly type: "media"; readonly mime: string; readonly data: string; readonly name?: string }

type Codec<Value, Encoded = unknown> = Schema.Codec<Value, Encoded>

/** The projections see the output as it is encoded. */
interface Declaration<Input, Output, Encoded, Structured> {
  readonly description: string
  /** The action by which rules switch the tool off, where that is not its name. */
  readonly permission?: string
  readonly input: Codec<Input>
  readonly output: Codec<Output, Encoded>
  /** The data for clients, where they are not the output itself. */
  readonly structured?: Codec<Structured>
  readonly toStructuredOutput?: (call: { readonly input: Input; readonly output: Encoded }) => Structured
  readonly toModelOutput?: (call: { readonly input: Input; readonly output: Encoded }) => readonly ModelPart[]
  /** The model is told of a `ToolFailure`; any other failure ends the step. */
  readonly execute: (input: Input, context: ToolContextV2) => Effect.Effect<Output, Error>
}

interface Behaviour {
  readonly permission: string | undefined
  readonly definition: (name: string) => ToolDefinition
  readonly settle: (input: unknown, context: ToolContextV2) => Effect.Effect<ToolOutput, Error>
}

/** Only the registry looks into it: it has no name of its own. */
export class ToolV2 {
  readonly #behaviour: Behaviour

  private constructor(behaviour: Behaviour) {
    this.#behaviour = behaviour
  }

  static make<Input, Output, Encoded, Structured>(tool: Declaration<Input, Output, Encoded, Structured>) {
    return new ToolV2({
      permission: tool.permission,
      definition: (name) => ({
        name,
        description: tool.description,
        inputSchema: fromSchema(tool.input),
        outputSchema: fromSchema(tool.structured ?? tool.output)
      }),
      settle: settle(tool)
    })
  }

  static behaviourOf(tool: ToolV2) {
    return tool.#behaviour
  }
}

const settle = <Input, Output, Encoded, Structured>(tool: Declaration<Input, Output, Encoded, Structured>) =>
  Effect.fnUntraced(function* (raw: unknown, context: ToolContextV2): Effect.fn.Return<ToolOutput, Error> {
    const input = yield* Schema.decodeUnknownEffect(Schema.toCodecJson(tool.input))(raw, { errors: "all" }).pipe(
      failing("Invalid tool input")
    )
    const output = yield* encode(tool.output, yield* tool.execute(input, context))
    const { structured, toStructuredOutput, toModelOutput } = tool
    return ToolOutput.from(output, {
      ...(structured &&
        toStructuredOutput && { data: yield* encode(structured, toStructuredOutput({ input, output })) }),
      ...(toModelOutput && { content: toModelOutput({ input, output }).map(toContent) })
    })
  })

const encode = <Value, Encoded>(codec: Codec<Value, Encoded>, value: Value) =>
  Schema.encodeEffect(codec)(value).pipe(failing("Tool returned an invalid value for its output schema"))

const failing = (what: string) =>
  Effect.mapError((error: Schema.SchemaError) => new ToolFailure({ message: `${what}: ${error.message}`, error }))

function toContent(part: ModelPart): ToolContent {
  if (part.type === "text") return part
  const { mime, data, name } = part
  return { type: "file", uri: `data:${mime};base64,${data}`, mime, ...(name !== undefined && { name }) }
}
