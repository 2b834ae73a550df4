import { Effect, Schema } from "effect"
import { define } from "#server/tool/define.ts"

const parameters = Schema.Struct({ tool: Schema.String, error: Schema.String })

/** Replaces a call that names no tool or can't be parsed, so that the model is told what was wrong. */
export const InvalidTool = define(
  "invalid",
  Effect.succeed({
    description: "Do not use",
    parameters,
    execute: ({ tool, error }: typeof parameters.Type) =>
      Effect.succeed({
        title: "Invalid tool call",
        output: `The call of the tool "${tool}" could not be run: ${error}`,
        metadata: {}
      })
  })
)
