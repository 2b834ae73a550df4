// Reads the text of PDF and office files for the agent.

import { basename, join } from "node:path"
import { Context, Effect, Layer, type PlatformError, Schema, Semaphore } from "effect"
import { DocumentFailure, type DocumentFlaw } from "#common/document/failure.ts"
import type { DocumentFormat } from "#common/document/format.ts"
import { createReader, READER_VERSION } from "#common/document/reader.ts"
import { prefixes } from "#common/identifier.ts"
import { TOOL_FAILURE_REASONS, type ToolFailureReason } from "#common/tool/tool-failure.ts"
import { isStored, storeText } from "#server/project/document/stored-text.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Path } from "#server/runtime/global.ts"
import { Hash } from "#server/runtime/hash.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

/** The message is for the model, and the reason for the user. */
export class UnreadableDocumentError extends Schema.TaggedError<UnreadableDocumentError>()("UnreadableDocumentError", {
  reason: Schema.Literals(TOOL_FAILURE_REASONS),
  message: Schema.String
}) {}

export class Documents extends Context.Service<
  Documents,
  {
    /**
     * Saves the text in a file, from which lines can be read, and returns its path. The same content always has the same
     * path and text, so that requests with it stay identical, also after a restart. `name` is for error messages.
     */
    readonly textFile: (
      document: { readonly name: string; readonly format: DocumentFormat },
      bytes: Uint8Array
    ) => Effect.Effect<string, UnreadableDocumentError | PlatformError.PlatformError>
  }
>()("@kestrune/Documents") {
  static readonly layer = Layer.effect(Documents, Effect.gen(make))
  static readonly node = LayerNode.makeGlobalNode({
    service: Documents,
    layer: Documents.layer,
    dependencies: [FSUtil.node]
  })
}

/** Whether the file contains the text of a spreadsheet. */
export const isSheetText = (path: string) =>
  basename(path).startsWith(`${prefixes.tool}_${"sheets" satisfies DocumentFormat}_`)

/** In the build, the worker is a bundle beside the server's. */
const WORKER = import.meta.url.endsWith(".ts") ? "./worker.ts" : "./document-worker.mjs"
/** The names under which the reader recognises the formats. It detects by itself whether a file is an old one. */
const NAMES: Record<DocumentFormat, string> = { pdf: "a.pdf", word: "a.docx", slides: "a.pptx", sheets: "a.xlsx" }

function* make() {
  const fs = yield* FSUtil
  const reader = yield* Effect.acquireRelease(
    Effect.sync(() => createReader<string>(new URL(WORKER, import.meta.url))),
    ({ stop }) => Effect.sync(stop)
  )
  const oneAtATime = Semaphore.makeUnsafe(1)
  /** Remembered, because a request contains its files again at every step. */
  const flaws = new Map<string, DocumentFlaw>()

  const read = (format: DocumentFormat, content: Uint8Array) =>
    Effect.tryPromise({
      try: () => reader.read({ name: NAMES[format], content }),
      catch: (error) => (error instanceof DocumentFailure ? error.flaw : ("unreadable" as const))
    }).pipe(Effect.onInterrupt(() => Effect.sync(reader.stop)))

  const isSaved = Effect.fnUntraced(function* (path: string) {
    const flaw = flaws.get(path)
    return flaw ? yield* Effect.fail(flaw) : yield* isStored(path)
  })

  const save = Effect.fnUntraced(function* (path: string, format: DocumentFormat, bytes: Uint8Array) {
    // Another call may have read the same document in the meantime.
    if (yield* isSaved(path)) return
    const text = yield* Effect.tapError(read(format, bytes), (flaw) => Effect.sync(() => void flaws.set(path, flaw)))
    yield* storeText(fs, path, text)
  })

  return Documents.of({
    textFile: Effect.fn("Documents.textFile")(function* ({ name, format }, bytes) {
      // Named like the long output of tools, which the agent may read without asking, and which is deleted a week after
      // it was last written or touched here.
      const path = join(Path.toolOutput, `${prefixes.tool}_${format}_${READER_VERSION}_${Hash.fast(bytes)}`)
      const saving = Effect.flatMap(isSaved(path), (isAlreadySaved) =>
        isAlreadySaved ? Effect.void : oneAtATime.withPermit(save(path, format, bytes))
      )
      yield* Effect.mapError(saving, (error) => {
        if (typeof error !== "string") return error
        const [reason, explanation] = EXPLANATIONS[basename(name).startsWith("~$") ? "lockFile" : error]
        return new UnreadableDocumentError({ reason, message: `The text of ${name} can't be read. ${explanation}` })
      })
      return path
    })
  })
}

/** The reason for the user, and a sentence for the model. */
const EXPLANATIONS: Record<DocumentFlaw | "lockFile", readonly [reason: ToolFailureReason, sentence: string]> = {
  lockFile: [
    "lockFile",
    "It isn't the document, but only says who has it open. The document's name ends the same, and begins without ~$."
  ],
  locked: ["locked", "It has a password, which the user would have to remove."],
  scan: [
    "scan",
    "Its pages are pictures without text, as in a scan, or its fonts don't tell the characters. It needs text recognition (OCR) first."
  ],
  noText: ["noText", "There is no text in it."],
  damaged: ["damaged", "It is damaged, or not of the type that its name says."],
  legacy: ["legacy", "Its old format can't be read. Saved as .docx, .xlsx or .pptx, it could be."],
  unpacked: ["tooLarge", "It is too large when unpacked."],
  tooLong: ["tooLarge", "Its text is too long. The user could split it."],
  tooMuch: ["tooLarge", "Reading it needs too much memory."],
  timeout: ["timeout", "Reading it took too long."],
  unreadable: ["unreadable", "Its content could not be understood."]
}
