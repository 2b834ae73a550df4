import { Effect, Schema } from "effect"
import { define } from "#server/tool/define.ts"
import { similarity } from "#server/tool/edit/similarity.ts"

const parameters = Schema.Struct({ tool: Schema.optionalKey(Schema.String), error: Schema.String })

/** Replaces a call that names no tool or can't be parsed, so that the model is told what was wrong. */
export const InvalidTool = define(
  "invalid",
  Effect.succeed({
    description: "Do not use",
    parameters,
    execute: ({ tool, error }: typeof parameters.Type) =>
      Effect.succeed({
        title: "Invalid tool call",
        output:
          tool === undefined ? describeUnreadCall(error) : `The call of the tool "${tool}" could not be run: ${error}`,
        metadata: {}
      })
  })
)

/** For a call that the model's server could not read. It says only why, not which tool was meant. */
export const describeUnreadCall = (reason: unknown) =>
  `Your tool call could not be read, and was not run: ${reason}. Write it again, exactly in the format that you were shown.`

/** Lower values would suggest a tool for another purpose, such as "webfetch" for "websearch". */
const minSimilarity = 0.7

/** Returns a sentence to append to the error, or nothing if no offered tool has a similar name. */
export function suggestTool(name: string, offered: readonly string[]) {
  const wanted = name.toLowerCase()
  const similarityOf = (known: string) =>
    wanted.startsWith(known) ? 1 : similarity(wanted, known.toLowerCase(), minSimilarity)
  const [nearest] = offered
    .map((known) => ({ known, share: similarityOf(known) }))
    .filter(({ share }) => share > 0)
    .toSorted((one, other) => other.share - one.share)
  return nearest === undefined ? "" : `. Did you mean "${nearest.known}"?`
}

const quotedLength = 60

/**
 * Explains why these arguments can't be used. Those that aren't valid JSON arrive as a string. The place of the error is
 * quoted, because the model doesn't get such arguments back.
 */
export function describeArgumentsError(input: unknown) {
  const text = typeof input === "string" ? input : "{}"
  try {
    JSON.parse(text)
    return "The arguments have to be one JSON object"
  } catch (error) {
    const { message } = error as Error
    const position = / at position (\d+)/.exec(message)?.[1]
    // Other messages quote the place themselves.
    if (position === undefined) return message
    const place = Number(position)
    const before = text.slice(Math.max(place - quotedLength, 0), place).toWellFormed()
    const after = text.slice(place, place + quotedLength).toWellFormed()
    return `${message}, after this text:\n${before}${after && `\nand before this one:\n${after}`}`
  }
}
