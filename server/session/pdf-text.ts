// Replaces PDF files by their text, for a model that can't be shown them.

import type { FilePart, ModelMessage, TextPart, ToolContent, ToolResultPart, UserContent } from "ai"
import { Effect } from "effect"
import type { ProviderModel } from "#common/provider.ts"
import { Documents } from "#server/project/document/documents.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { PDF_MIME } from "#server/runtime/file/media-type.ts"
import { fileLines, readSample } from "#server/tool/read/file-lines.ts"
import { numberLines } from "#server/tool/read/line-window.ts"
import { DEFAULT_READ_LIMIT } from "#server/tool/read/read.ts"

/** Returns a function that reads the beginning of a PDF's text as the tool "read" does. */
export const makePdfText = Effect.gen(function* () {
  const documents = yield* Documents
  const fs = yield* FSUtil

  return (base64: string, name = "a PDF file") =>
    Effect.gen(function* () {
      const path = yield* documents.textFile({ name, format: "pdf" }, Buffer.from(base64, "base64"))
      const excerpt = yield* fileLines(path, yield* readSample(path), 1, DEFAULT_READ_LIMIT)
      const rest = excerpt.more ? ` All of it, for read and grep, is saved as ${path}.` : ""
      return [
        `You get the text of "${name}", because PDF files can't be shown to you.${rest}`,
        ...numberLines(excerpt, 1)
      ]
    }).pipe(
      Effect.provideService(FSUtil, fs),
      Effect.map((texts) => texts.join("\n\n")),
      Effect.catch((error) => Effect.succeed(`ERROR: ${errorMessage(error)} Inform the user.`))
    )
})

export type PdfText = Effect.Success<typeof makePdfText>
type ResultItem = Extract<ToolResultPart["output"], { readonly type: "content" }>["value"][number]
type UserPart = Exclude<UserContent, string>[number]

/** Also replaces those in the results of tools. */
export function withPdfText(messages: readonly ModelMessage[], model: ProviderModel, textOf: PdfText) {
  const replacePDF = <Part extends ResultItem | UserPart>(part: Part): Effect.Effect<Part | TextPart> => {
    const base64 = part.type === "file" && part.mediaType === PDF_MIME ? base64In(part.data) : undefined
    if (part.type !== "file" || base64 === undefined) return Effect.succeed(part)
    return Effect.map(textOf(base64, part.filename), (text) => ({ type: "text", text }))
  }
  const replaceInResult = Effect.fnUntraced(function* (part: ToolContent[number]) {
    if (part.type !== "tool-result" || part.output.type !== "content") return part
    return {
      ...part,
      output: { ...part.output, value: yield* Effect.forEach(part.output.value, (item) => replacePDF(item)) }
    }
  })
  const replaceInMessage = Effect.fnUntraced(function* (message: ModelMessage) {
    if (message.role === "tool") return { ...message, content: yield* Effect.forEach(message.content, replaceInResult) }
    if (message.role !== "user" || typeof message.content === "string") return message
    return { ...message, content: yield* Effect.forEach(message.content, (part) => replacePDF(part)) }
  })
  return model.capabilities.input.pdf ? Effect.succeed(messages) : Effect.forEach(messages, replaceInMessage)
}

/** The conversation's files are always base64 text. */
const base64In = (data: FilePart["data"]) =>
  typeof data === "object" && "type" in data && data.type === "data" && typeof data.data === "string"
    ? data.data
    : undefined
