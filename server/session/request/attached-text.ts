// Saves the texts of attachments in files, where the agent can read on and search, also after a summary.

import { extname, join } from "node:path"
import { Cause, Effect } from "effect"
import { documentType } from "#common/document/format.ts"
import { prefixes } from "#common/identifier.ts"
import type { FileRequest, StoredMessage } from "#common/records/message.ts"
import { Documents } from "#server/project/document/documents.ts"
import { isStored, storeText } from "#server/project/document/stored-text.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { PDF_MIME } from "#server/runtime/file/media-type.ts"
import { Path } from "#server/runtime/global.ts"
import { Hash } from "#server/runtime/hash.ts"
import { isTable } from "#server/tool/read/file-lines.ts"
import { isSavedOutput } from "#server/tool/saved-output.ts"

export const makeTextSaver = Effect.gen(function* () {
  const documents = yield* Documents
  const fs = yield* FSUtil

  /** Returns the path, which is always the same for the same file, or undefined for pictures and files without a text. */
  return Effect.fnUntraced(function* (part: FileRequest) {
    if (!part.url.startsWith("data:")) return undefined
    const name = nameOf(part)
    const format = part.mime === PDF_MIME ? "pdf" : documentFormat(part)
    if (format !== undefined) return yield* documents.textFile({ name, format }, decodeDataUrl(part.url))
    if (!isText(part.mime)) return undefined
    const bytes = decodeDataUrl(part.url)
    // The read tool recognises a table by its extension.
    const extension = isTable(name) ? extname(name) : ""
    const path = join(Path.toolOutput, `${prefixes.tool}_text_${Hash.fast(bytes)}${extension}`)
    if (!(yield* isStored(path))) yield* storeText(fs, path, bytes)
    return path
  })
})

/** Tells the model, behind a summary, where the texts of all attachments are. Returns an empty text if there are none. */
export const makeAttachmentList = Effect.gen(function* () {
  const saveText = yield* makeTextSaver

  return Effect.fnUntraced(function* (files: readonly FileRequest[]) {
    const lines = yield* Effect.forEach(files, (file) =>
      saveText(file).pipe(
        Effect.map((path) => path && `- ${nameOf(file)}: its text is saved as ${path}`),
        // A broken attachment must not make the summary fail.
        Effect.catchCause((cause) => Effect.succeed(`- ${errorMessage(Cause.squash(cause))}`))
      )
    )
    const named = new Set(lines.filter((line) => line !== undefined))
    return named.size === 0 ? "" : ["The user attached these files:", ...named].join("\n")
  })
})

/** Returns the files that were attached before a message. */
export function filesBefore(conversation: readonly StoredMessage[], messageID: string) {
  const end = conversation.findIndex(({ info }) => info.id === messageID)
  return conversation.slice(0, end).flatMap(({ parts }) => parts.filter((part) => part.type === "file"))
}

/** Returns the paths that a note about attachments names. The text of an attachment may follow after an empty line. */
export const savedPaths = (note: string) =>
  Array.from(note.split("\n\n", 1)[0]!.matchAll(/ is saved as (.+?)(?:\. It begins)?:?$/gm), ([, path]) => path!)

/** Whether the text has to be saved again, because it was deleted or changed. */
export const isMissing = (path: string) =>
  isSavedOutput(path) ? Effect.map(isStored(path), (isThere) => !isThere) : Effect.succeed(true)

/** Returns undefined for text, whatever its name is. */
export const documentFormat = (part: FileRequest) =>
  isText(part.mime) ? undefined : documentType(part.filename ?? "")?.format

export const isText = (mime: string) => /^text\/|[/+-](json|xml|yaml|javascript|tex|latex)\b/.test(mime)

export function decodeDataUrl(url: string) {
  const comma = url.indexOf(",")
  const data = comma < 0 ? "" : url.slice(comma + 1)
  return url.slice(0, comma).includes(";base64") ? Buffer.from(data, "base64") : Buffer.from(decodeURIComponent(data))
}

export const nameOf = ({ filename }: FileRequest) => filename ?? "a file"
