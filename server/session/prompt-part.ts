// What a user attaches to a prompt, made readable for the model.

import { fileURLToPath } from "node:url"
import { Cause, Effect } from "effect"
import { type JsonRecord } from "#common/json.ts"
import { type RequestPart } from "#common/message.ts"
import { errorMessage } from "#server/runtime/error-text.ts"
import { readableText } from "#server/tool/file/text.ts"
import { ToolRegistry } from "#server/tool/registry.ts"
import { type ToolContext, type ToolResult } from "#server/tool/tool.ts"

/**
 * Turns one part of a user's message into the parts that the model gets. Data addresses are
 * decoded in place, file addresses go through the registry's read tool, and any other address
 * yields a note. Notes stand before the file part they belong to, while a picture that the tool
 * returns replaces the part's address. Failures end in a note too, so only an interruption keeps a
 * file part from resolving.
 */
type FileRequest = Extract<RequestPart, { readonly type: "file" }>

export interface Place {
  readonly sessionID: string
  readonly messageID: string
  readonly agent: string
}

export const makePartResolver = Effect.gen(function* () {
  const registry = yield* ToolRegistry

  /** The user chose the file herself, so it is read without asking, wherever it lies. */
  const execRead = Effect.fnUntraced(function* (args: JsonRecord, place: Place) {
    const tool = yield* registry.read()
    // The abort signal lives in the scope that Effect.scoped closes around this one read.
    const context: ToolContext = {
      ...place,
      abort: yield* Effect.abortSignal,
      extra: { bypassCwdCheck: true },
      messages: [],
      metadata: () => Effect.void,
      ask: () => Effect.void,
      rules: []
    }
    return yield* tool.execute(args, context)
  }, Effect.scoped)

  const resolve = Effect.fnUntraced(function* (part: FileRequest, place: Place) {
    if (part.url.startsWith("data:")) return [...textOfData(part), part]
    if (!part.url.startsWith("file:"))
      return [note(`The attachment ${nameOf(part)} (${part.url}) cannot be read.`), part]
    const args = readArguments(part.url)
    const result = yield* execRead(args, place)
    return [...textOfRead(args, result), ...picturesOf(part, result)]
  })

  return Effect.fn("SessionPrompt.resolveUserPart")(
    (part: RequestPart, place: Place): Effect.Effect<ReadonlyArray<RequestPart>> => {
      if (part.type !== "file") return Effect.succeed([part])
      // Whatever is wrong with an attachment, the user's words must not be lost over it.
      return Effect.catchCause(resolve(part, place), (cause) =>
        Cause.hasInterruptsOnly(cause)
          ? Effect.interrupt
          : Effect.succeed([
              note(`The attached file ${nameOf(part)} could not be read: ${errorMessage(Cause.squash(cause))}`),
              part
            ])
      )
    }
  )
})

/** A selection travels as the first and last line in the address. */
export const readArguments = (url: string): JsonRecord => {
  const [, address = url, query = ""] = /^(.*?)(?:\?((?:start|end)=.*))?$/s.exec(url) ?? []
  // Not everybody writes these characters as addresses want them.
  const written = address.replace(/%(?![\da-f]{2})|[?#]/gi, encodeURIComponent)
  // Decoding undoes the escapes just added, so "50%.txt" keeps its percent sign, and "?" or "#"
  // doesn't cut the path short.
  const filePath = fileURLToPath(written)
  const selection = new URLSearchParams(query)
  const [start, end] = ["start", "end"].map((name) => Number.parseInt(selection.get(name) ?? "", 10))
  // A missing or unreadable start is NaN and ends here too, with neither offset nor limit.
  if (!start || start < 1) return { filePath }
  // Both lines are included: start=10 and end=12 give offset 10 and limit 3. An end before the
  // start is dropped, which leaves the offset alone.
  return { filePath, offset: start, ...(end && end >= start && { limit: end - start + 1 }) }
}

/**
 * With attachments, the text output is left out, because picturesOf passes on the first of them
 * instead.
 */
const textOfRead = (args: JsonRecord, { output, attachments }: ToolResult) =>
  attachments?.length
    ? []
    : [note(`Called the read tool with the following input: ${JSON.stringify(args)}`), note(output)]

/** A picture is sent in place of the address under which only this machine finds it. */
const picturesOf = (part: FileRequest, { attachments = [] }: ToolResult): ReadonlyArray<RequestPart> => {
  const [picture] = attachments
  return [picture === undefined ? part : { ...part, mime: picture.mime, url: picture.url }]
}

const isSeen = (mime: string) => mime.startsWith("image/") || mime === "application/pdf"

const textOfData = (part: FileRequest) => {
  if (isSeen(part.mime)) return []
  // Subtypes count as well: "application/ld+json" and "application/x-yaml" are decoded as text.
  if (!/^text\/|[/+-](json|xml|yaml|javascript|tex|latex)\b/.test(part.mime)) {
    return [note(`The user attached ${nameOf(part)} (${part.mime}). Its content cannot be read here.`)]
  }
  return [note(`The user attached ${nameOf(part)}:\n\n${decodeDataUrl(part.url)}`)]
}

export const decodeDataUrl = (url: string) => {
  const comma = url.indexOf(",")
  if (comma < 0) return ""
  const data = url.slice(comma + 1)
  // A malformed escape throws here, which the resolver turns into its note about an unreadable
  // file.
  if (!url.slice(0, comma).includes(";base64")) return decodeURIComponent(data)
  return readableText(Buffer.from(data, "base64"))
}

const nameOf = ({ filename }: FileRequest) => filename ?? "a file"

const note = (text: string) => ({ type: "text", text, synthetic: true }) as const
