// Structured output: the model returns its answer as the arguments of a tool that has the requested schema.

import { Effect, Schema } from "effect"
import type { JsonRecord } from "#common/json.ts"
import { type AssistantMessage, StructuredOutputError } from "#common/records/message.ts"
import { isFinal } from "#server/session/loop/final-answer.ts"
import { define } from "#server/tool/define.ts"

const STRUCTURED_OUTPUT_DESCRIPTION =
  "Gives your final answer in the shape that was asked for. Call it once, when all other work is done, with arguments that follow its schema. The call ends your turn."

export const STRUCTURED_OUTPUT_SYSTEM_PROMPT =
  "The user has asked for structured output. Give your final answer by calling the StructuredOutput tool with a value that follows its schema, and not as text. You may use other tools first."

export function createStructuredOutputTool(input: {
  readonly schema: JsonRecord
  readonly onSuccess: (value: unknown) => void
}) {
  const execute = (value: unknown) =>
    Effect.sync(() => {
      input.onSuccess(value)
      return {
        title: "Structured Output",
        output: "Structured output captured successfully.",
        metadata: { valid: true }
      }
    })
  const info = {
    description: STRUCTURED_OUTPUT_DESCRIPTION,
    parameters: Schema.Unknown,
    jsonSchema: input.schema,
    execute
  }
  return define("StructuredOutput", Effect.succeed(info))
}

/**
 * Returns the final message of the turn, with the value or with an error if the model gave none. Returns undefined if
 * the turn isn't over, or has failed for another reason.
 */
export function withStructuredOutput(message: AssistantMessage, structured: unknown): AssistantMessage | undefined {
  if (structured !== undefined) return { ...message, structured, finish: message.finish ?? "stop" }
  if (!isFinal(message.finish) || message.finish === "content-filter" || message.error !== undefined) return undefined
  const error = new StructuredOutputError({ message: "Model did not produce structured output", retries: 0 })
  return { ...message, error: error.toObject() }
}
