// The tools of the second runtime. Their output has a schema and becomes data for clients and text for models.

import { Effect, Schema } from "effect"
import type { JsonRecord } from "#common/json.ts"
import type { ToolDefinition } from "#server/llm/request.ts"
import { type ToolContent, ToolOutput } from "#server/llm/tool-output.ts"
import { ToolFailure } from "#server/llm/tool-runtime.ts"
import { correctTypes } from "#server/tool/argument-types.ts"
import { fromSchema } from "#server/tool/schema.ts"

/** Identifies the call that a tool works for. */
export interface ToolContextV2 {
  readonly sessionID: string
  readonly agent: string
  /** The message that contains the call. */
  readonly assistantMessageID: string
  /** The model's id for the call. */
  readonly toolCallID: string
  /** Reports progress to clients. Each report is stored, so keep them few and short. */
  readonly progress?: (structured: JsonRecord) => Effect.Effect<unknown>
}

type ModelPart =
  | { readonly type: "text"; readonly text: string }
  /** `data` is Base64. */
  | { readonly type: "media"; readonly mime: string; readonly data: string; readonly name?: string }

type Codec<Value, Encoded = unknown> = Schema.Codec<Value, Encoded>

/** `toStructuredOutput` and `toModelOutput` get the encoded output. */
interface Declaration<Input, Output, Encoded, Structured> {
  readonly description: string
  /** The action in permission rules that disable the tool. Defaults to its name. */
  readonly permission?: string
  readonly input: Codec<Input>
  readonly output: Codec<Output, Encoded>
  /** The schema of the data for clients. Defaults to that of the output. */
  readonly structured?: Codec<Structured>
  readonly toStructuredOutput?: (call: { readonly input: Input; readonly output: Encoded }) => Structured
  readonly toModelOutput?: (call: { readonly input: Input; readonly output: Encoded }) => readonly ModelPart[]
  /** A `ToolFailure` is reported to the model. Any other error ends the step. */
  readonly execute: (input: Input, context: ToolContextV2) => Effect.Effect<Output, Error>
}

interface Behaviour {
  readonly permission: string | undefined
  readonly definition: (name: string) => ToolDefinition
  readonly settle: (input: unknown, context: ToolContextV2) => Effect.Effect<ToolOutput, Error>
}

/** Opaque except for the registry, which also gives the tool its name. */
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
    const sent = correctTypes(raw, fromSchema(tool.input))
    const input = yield* Schema.decodeUnknownEffect(Schema.toCodecJson(tool.input))(sent, { errors: "all" }).pipe(
      mapToToolFailure("Invalid tool input")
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
  Schema.encodeEffect(codec)(value).pipe(mapToToolFailure("Tool returned an invalid value for its output schema"))

const mapToToolFailure = (what: string) =>
  Effect.mapError((error: Schema.SchemaError) => new ToolFailure({ message: `${what}: ${error.message}`, error }))

function toContent(part: ModelPart): ToolContent {
  if (part.type === "text") return part
  const { mime, data, name } = part
  return { type: "file", uri: `data:${mime};base64,${data}`, mime, ...(name !== undefined && { name }) }
}
