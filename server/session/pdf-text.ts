// Replaces PDF files by their text, for a model that can't be shown them. One that can gets the comments on them as text,
// because providers show only the pages.

import type { FilePart, ModelMessage, TextPart, ToolContent, ToolResultPart, UserContent } from "ai"
import { Effect } from "effect"
import type { ProviderModel } from "#common/records/provider.ts"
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

/** Returns a function that reads the commented lines of a PDF's text, or undefined if there are none. */
export const makePdfComments = Effect.gen(function* () {
  const documents = yield* Documents
  const fs = yield* FSUtil

  return (base64: string, name = "a PDF file") =>
    Effect.gen(function* () {
      const path = yield* documents.textFile({ name, format: "pdf" }, Buffer.from(base64, "base64"))
      const comments = commentedLines(yield* fs.readFileString(path))
      if (comments.length === 0) return undefined
      const text = comments.join("\n")
      const title = `The comments on "${name}", which its pages don't show, as {>>author: comment<<}:`
      if (text.length <= MAX_COMMENTS_LENGTH) return `${title}\n${text}`
      return `${title}\n${text.slice(0, MAX_COMMENTS_LENGTH)}…\nThe others are in its text, which is saved as ${path}.`
    }).pipe(
      // The model is shown the file itself.
      Effect.orElseSucceed(() => undefined)
    )
})

type PdfComments = Effect.Success<typeof makePdfComments>

const MAX_COMMENTS_LENGTH = 30_000

/** The first line explains the signs. */
function commentedLines(text: string) {
  const pages = text.split(/^(?=\[Page \d+\]$)/m).slice(1)
  return pages.flatMap((page) => {
    const [heading, ...lines] = page.split("\n")
    const commented = lines.filter((line) => line.includes("{>>"))
    return commented.length > 0 ? [heading, ...commented] : []
  })
}

type ResultItem = Extract<ToolResultPart["output"], { readonly type: "content" }>["value"][number]
type UserPart = Exclude<UserContent, string>[number]

/** Also replaces those in the results of tools. */
export function withPdfText(
  messages: readonly ModelMessage[],
  model: ProviderModel,
  { textOf, commentsOn }: { readonly textOf: PdfText; readonly commentsOn: PdfComments }
) {
  const isShown = model.capabilities.input.pdf
  const replacePDF = Effect.fnUntraced(function* <Part extends ResultItem | UserPart>(part: Part) {
    const base64 = part.type === "file" && part.mediaType === PDF_MIME ? base64In(part.data) : undefined
    if (part.type !== "file" || base64 === undefined) return [part]
    const text = yield* (isShown ? commentsOn : textOf)(base64, part.filename)
    const texts: TextPart[] = text === undefined ? [] : [{ type: "text", text }]
    return isShown ? [part, ...texts] : texts
  })
  const replaceAll = <Part extends ResultItem | UserPart>(parts: readonly Part[]) =>
    Effect.map(
      Effect.forEach(parts, (part) => replacePDF(part)),
      (replaced) => replaced.flat()
    )
  const replaceInResult = Effect.fnUntraced(function* (part: ToolContent[number]) {
    if (part.type !== "tool-result" || part.output.type !== "content") return part
    return { ...part, output: { ...part.output, value: yield* replaceAll(part.output.value) } }
  })
  const replaceInMessage = Effect.fnUntraced(function* (message: ModelMessage) {
    if (message.role === "tool") return { ...message, content: yield* Effect.forEach(message.content, replaceInResult) }
    if (message.role !== "user" || typeof message.content === "string") return message
    return { ...message, content: yield* replaceAll(message.content) }
  })
  return Effect.forEach(messages, replaceInMessage)
}

/** The conversation's files are always base64 text. */
const base64In = (data: FilePart["data"]) =>
  typeof data === "object" && "type" in data && data.type === "data" && typeof data.data === "string"
    ? data.data
    : undefined
