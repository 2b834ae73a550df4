import { Effect, Schema } from "effect"
import { define } from "#server/tool/define.ts"

const parameters = Schema.Struct({ tool: Schema.String, error: Schema.String })

/** Takes the calls that can't be run as the model wrote them, so that it hears what was wrong. */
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
