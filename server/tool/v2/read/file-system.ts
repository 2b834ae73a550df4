// Reads files and folders in pages, for the read tool of the second runtime.

import { basename, join, sep } from "node:path"
import { Context, Effect, Layer, type PlatformError, Schema } from "effect"
import type { DocumentFormat } from "#common/document/format.ts"
import { FileEntry } from "#common/records/file.ts"
import type { Lines } from "#server/history/known-files.ts"
import { Documents, type UnreadableDocumentError } from "#server/project/document/documents.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { PDF_MIME } from "#server/runtime/file/media-type.ts"
import { contains } from "#server/runtime/file/path.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { fileKind } from "#server/tool/file/kind.ts"
import { readSample, requestedLines } from "#server/tool/read/file-lines.ts"
import { completeLines, countLines, howToGoOn } from "#server/tool/read/line-window.ts"
import { DEFAULT_READ_LIMIT, isPartWanted, maxMediaBytes } from "#server/tool/read/read.ts"

/**
 * Tells whether a path is a file or a directory, and reads either of them one page at a time. For
 * a file, a sample decides its kind: text goes straight to the line reader, a document is first
 * turned into a text file that the same line reader pages through, and an image or PDF is returned
 * as bytes. Pages of lines and of entries share their paging fields, and offsets count from 1.
 * What can't be read ends in a typed error.
 */
const Positive = Schema.Int.check(Schema.isGreaterThan(0))

/** The maximum and default size of a page, in lines or entries. */
export const MAX_READ_LINES = DEFAULT_READ_LIMIT

/**
 * `next` is left out, not set to undefined, if nothing follows: `optionalKey` accepts a missing
 * key but no undefined value.
 */
const pageFields = { truncated: Schema.Boolean, next: Schema.optionalKey(Positive) }

/** `next` is the offset of the following page. */
export const TextPage = Schema.Struct({
  type: Schema.Literal("text-page"),
  content: Schema.String,
  /** That of an office document if the lines are its text, and not those of the file. */
  mime: Schema.String,
  offset: Positive,
  ...pageFields
}).annotate({ identifier: "ReadTool.TextPage" })
export type TextPage = typeof TextPage.Type

/**
 * The added fields are for the calling code and are not part of the `TextPage` schema.
 */
interface TextWindow extends TextPage {
  /** Tells the model how to get the rest of the file. */
  readonly rest?: string
  /** What the model can't see in the lines. */
  readonly notes: readonly string[]
  /** The lines that are not truncated. */
  readonly complete: readonly Lines[]
}

export const ListPage = Schema.Struct({ entries: Schema.Array(FileEntry), ...pageFields }).annotate({
  identifier: "ReadTool.ListPage"
})
export type ListPage = typeof ListPage.Type

interface PageInput {
  /** The first line or entry, counted from 1. */
  readonly offset?: number
  /**
   * A value above `maxLines` is lowered to it without an error.
   */
  readonly limit?: number
  /** The highest and the default `limit`. */
  readonly maxLines?: number
}

/** An image or a PDF, which models can view. */
interface Media {
  readonly type: "media"
  readonly mime: string
  readonly name: string
  readonly bytes: Uint8Array
}

// The messages of these errors are for the model.
const resource = Schema.String

/**
 * The prefix `ReadTool.` in the tags of these errors matters: the read tool recognises by it which
 * messages to pass on to the model.
 */
class BinaryFileError extends Schema.TaggedError<BinaryFileError>()("ReadTool.BinaryFileError", { resource }) {
  override get message() {
    return `Cannot read binary file: ${this.resource}`
  }
}

/**
 * Concerns images only, since a PDF above the limit is read as text instead.
 */
class MediaIngestLimitError extends Schema.TaggedError<MediaIngestLimitError>()("ReadTool.MediaIngestLimitError", {
  resource,
  maximumBytes: Schema.Int
}) {
  override get message() {
    return `Media exceeds ${this.maximumBytes} byte ingestion limit: ${this.resource}`
  }
}

/**
 * Raised for text only. Offset 1 never causes it, so that an empty file gives an empty page.
 */
class OffsetOutOfRangeError extends Schema.TaggedError<OffsetOutOfRangeError>()("ReadTool.OffsetOutOfRangeError", {
  offset: Schema.Int
}) {
  override get message() {
    return `Offset ${this.offset} is out of range`
  }
}

class PathKindError extends Schema.TaggedError<PathKindError>()("ReadTool.PathKindError", {
  resource,
  expected: Schema.Literals(["a file", "a file or directory"])
}) {
  override get message() {
    return `Path is not ${this.expected}: ${this.resource}`
  }
}

/**
 * Platform errors are kept apart from these, because the read tool turns a missing file into a
 * message of its own.
 */
type ReadRefusal =
  | BinaryFileError
  | MediaIngestLimitError
  | OffsetOutOfRangeError
  | PathKindError
  | UnreadableDocumentError
type Reading<A> = Effect.Effect<A, ReadRefusal | PlatformError.PlatformError>

export class ReadToolFileSystem extends Context.Service<
  ReadToolFileSystem,
  {
    readonly inspect: (path: string) => Reading<"file" | "directory">
    /** `resource` is the file's name in error messages for the model. */
    readonly read: (
      path: string,
      resource: string,
      page?: PageInput & { readonly maxBytes?: number }
    ) => Reading<TextWindow | Media>
    /** Lists directories first, and leaves out links that lead out of the directory. */
    readonly list: (
      path: string,
      page?: PageInput & { readonly accept?: (name: string) => boolean }
    ) => Reading<ListPage>
  }
>()("@kestrune/ReadToolFileSystem") {
  /**
   * `make` can be used above its definition because function declarations are hoisted. A `const`
   * would not be initialised yet when this class is evaluated.
   */
  static readonly layer = Layer.effect(ReadToolFileSystem, Effect.gen(make))
  static readonly node = LayerNode.makeLocationNode({
    service: ReadToolFileSystem,
    layer: ReadToolFileSystem.layer,
    dependencies: [Documents.node, FSUtil.node]
  })
}

function* make() {
  const documents = yield* Documents
  const fs = yield* FSUtil
  // The line functions take FSUtil from their context. Providing it here keeps the methods of the
  // service free of requirements.
  const withFileSystem = Effect.provideService(FSUtil, fs)

  /** Returns undefined for devices, broken links and links that lead out of the folder. */
  const entryOf = Effect.fnUntraced(
    function* (folder: string, name: string) {
      // Expects `folder` to be a real path too. If it were a link from /a to /b, the entry /a/x
      // would resolve to /b/x and seem to lie outside. A failure, such as for an entry deleted
      // since the folder was read, drops only this entry and not the whole list.
      const real = yield* fs.realPath(join(folder, name))
      if (!contains(folder, real)) return undefined
      const { type } = yield* fs.stat(real)
      // The entry keeps its own name even if it is a link, while its type is that of the target.
      if (type === "Directory") return { path: name + sep, type: "directory" as const }
      return type === "File" ? { path: name, type: "file" as const } : undefined
    },
    Effect.orElseSucceed(() => undefined)
  )

  const readText = Effect.fnUntraced(function* (
    path: string,
    sample: Uint8Array,
    { offset: requestedOffset, limit, maxLines = MAX_READ_LINES, maxBytes }: PageInput & { readonly maxBytes?: number },
    textPath?: string
  ) {
    // An absent limit stays undefined. With a `maxLines` of 100, a limit of 500 becomes 100 and
    // one of 20 stays.
    const request = { offset: requestedOffset, limit: limit && Math.min(limit, maxLines) }
    const window = yield* withFileSystem(requestedLines(path, sample, request, maxLines, maxBytes))
    const offset = requestedOffset ?? 1
    // Can be checked only after reading, when the lines are counted. With a count of 0, offset 1
    // passes and offset 2 fails.
    if (offset > Math.max(window.count, 1)) return yield* new OffsetOutOfRangeError({ offset })
    // Counts the lines that were really returned and not the limit, so no line is skipped if the
    // page came out shorter. Offset 101 with 50 lines gives 151.
    const next = offset + window.raw.length
    const rest = `There are ${countLines(window)} lines. ${howToGoOn(next, textPath)}`
    return {
      type: "text-page" as const,
      content: window.raw.join("\n"),
      mime: "text/plain",
      offset,
      truncated: window.more,
      ...(window.more && { next, rest }),
      notes: window.notes,
      complete: completeLines(window, offset)
    }
  })

  // Pages through the text of a document as if it were a text file. Offsets therefore count lines
  // of the extracted text.
  const readDocument = Effect.fnUntraced(function* (
    path: string,
    { format, mime }: { readonly format: DocumentFormat; readonly mime: string },
    page: Parameters<typeof readText>[2]
  ) {
    const textPath = yield* documents.textFile({ name: basename(path), format }, yield* fs.readFile(path))
    const sample = yield* withFileSystem(readSample(textPath))
    // `mime` must come after the spread to replace "text/plain". The read tool relies on it to
    // tell extracted text from the lines of the file itself.
    return { ...(yield* readText(textPath, sample, page, textPath)), mime }
  })

  return ReadToolFileSystem.of({
    inspect: Effect.fn("ReadTool.inspect")(function* (path) {
      const { type } = yield* fs.stat(path)
      if (type === "File") return "file"
      if (type === "Directory") return "directory"
      return yield* new PathKindError({ resource: path, expected: "a file or directory" })
    }),

    read: Effect.fn("ReadTool.read")(function* (path, resource, page = {}) {
      // `read` doesn't rely on an earlier `inspect`, since the path can change in between.
      const { type, size } = yield* fs.stat(path)
      if (type !== "File") return yield* new PathKindError({ resource, expected: "a file" })
      const sample = yield* withFileSystem(readSample(path))
      const kind = fileKind(path, sample)
      if (kind.type === "text") return yield* readText(path, sample, page)
      if (kind.type === "media") {
        // Only describes the work. Nothing is extracted until this effect is yielded, so an image
        // costs nothing here.
        const text = readDocument(path, { ...kind, format: "pdf" }, page)
        // The text of a large PDF can still be read in parts.
        if (kind.mime === PDF_MIME && size > maxMediaBytes) return yield* text
        // Comes before the bytes are loaded. A file of exactly the maximum size still passes.
        if (size > maxMediaBytes) return yield* new MediaIngestLimitError({ resource, maximumBytes: maxMediaBytes })
        const media = Effect.map(fs.readFile(path), (bytes) => {
          return { type: "media" as const, mime: kind.mime, name: basename(path), bytes }
        })
        // `yield*` applies to the whole conditional. If a part of a PDF is wanted but its text
        // can't be read, the whole PDF is returned. Above the size limit there is no such
        // fallback.
        return yield* kind.mime === PDF_MIME && isPartWanted(page)
          ? Effect.catchTag(text, "UnreadableDocumentError", () => media)
          : media
      }
      if (kind.type !== "document") return yield* new BinaryFileError({ resource })
      return yield* readDocument(path, kind, page)
    }),

    list: Effect.fn("ReadTool.list")(function* (
      path,
      { offset = 1, maxLines = MAX_READ_LINES, limit = maxLines, accept = () => true } = {}
    ) {
      const folder = yield* fs.realPath(path)
      // Filtering comes before paging, so names that are not accepted are neither looked up nor
      // counted in offsets.
      const names = (yield* fs.readDirectory(folder)).filter(accept)
      // All names are looked up, even for a small page, because sorting by type needs the type of
      // every entry.
      const found = yield* Effect.forEach(names, (name) => entryOf(folder, name), { concurrency: 16 })
      // Comparing the types puts "directory" before "file". Names are then in the order of the
      // default locale.
      const { compare } = new Intl.Collator()
      const entries = found
        .filter((entry) => entry !== undefined)
        .toSorted((one, other) => compare(one.type, other.type) || compare(one.path, other.path))
      // Offset 11 with limit 10 gives end 20, so the slice holds entries 11 to 20, and `next` is
      // 21 if there are more than 20. An offset past the end gives an empty page.
      const end = offset - 1 + Math.min(limit, maxLines)
      const truncated = end < entries.length
      return { entries: entries.slice(offset - 1, end), truncated, ...(truncated && { next: end + 1 }) }
    })
  })
}
