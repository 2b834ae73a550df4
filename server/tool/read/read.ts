// The tool that reads a file or lists a folder.

import { basename, dirname, join } from "node:path"
import { Effect, Schema } from "effect"
import type { DocumentFormat } from "#common/document/format.ts"
import type { JsonRecord } from "#common/json.ts"
import { KnownFiles } from "#server/history/known-files.ts"
import { attachedFile } from "#server/history/tool-result.ts"
import { LSP } from "#server/lsp/lsp.ts"
import { Documents } from "#server/project/document/documents.ts"
import { normalizeForSearch } from "#server/project/file/rank.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { PDF_MIME } from "#server/runtime/file/media-type.ts"
import { resolveLinks } from "#server/runtime/file/real-path.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { ToolCallError } from "#server/tool/call-error.ts"
import { define } from "#server/tool/define.ts"
import { findPath, projectPath } from "#server/tool/external-directory.ts"
import { fileKind } from "#server/tool/file/kind.ts"
import { askFile, disclosureIn } from "#server/tool/file/rules.ts"
import { versionOf } from "#server/tool/file/version.ts"
import { Instruction, instructionText } from "#server/tool/instruction.ts"
import { readSample, type RequestedLines, requestedLines } from "#server/tool/read/file-lines.ts"
import {
  completeLines,
  MAX_BYTES_LABEL,
  MAX_LINE_LENGTH,
  numberLines,
  severalFilesAdvice
} from "#server/tool/read/line-window.ts"
import type { ToolContext } from "#server/tool/tool.ts"

/**
 * Serves as the limit when none is given, and as the threshold in `isPartWanted`: a limit of 2000
 * or more doesn't count as asking for a part.
 */
export const DEFAULT_READ_LIMIT = 2000
/** No model accepts larger files. */
export const maxMediaBytes = 20 * 1024 * 1024
/**
 * Higher than the limit for attachments, so a PDF of 50 MB is refused as an attachment but can
 * still be read as text.
 */
const maxDocumentBytes = 200 * 1024 * 1024

/**
 * The limits are inserted from the constants, so that the model is told the numbers that the code
 * applies. The rules on PDF files, folders and previews are written out by hand, and have to
 * change together with `execute` and `list`.
 */
const description = `Reads a file or lists a folder, and fails when there is none at the path. Use absolute paths.

- You get up to ${DEFAULT_READ_LIMIT} lines from the beginning, ${MAX_BYTES_LABEL} at most. For others use offset and limit; read large parts rather than many small ones.
- Of a long table (CSV, TSV, Excel) you get the first rows; for others use offset. Run a program to count or calculate.
- Use grep to find a passage in a large file, and glob when you are not sure of a path.
- Each line comes as its number, a colon, a blank and its text: "1: foo". Number, colon and blank are not in the file.
- Lines longer than ${MAX_LINE_LENGTH} characters are cut. Read such a line alone, with limit 1, to get all of it.
- Pictures (PNG, JPEG, GIF, WebP) and PDF files are shown to you if you can take them. Otherwise, and with offset or limit, you get the text of a PDF file.
- Of Word, PowerPoint and Excel files you get the text, with the comments and tracked changes of a Word document. To change such a file, run a program that understands its format.
- Other documents, e-books, ZIP archives, sound and video are handed to the user's preview, so read one to show it to the user. That gives you none of its content, and no proof that it was displayed: this depends on access to the file, its format and its codec. Convert it with a command to get at its text.
- A folder gives the names in it, one a line; those of folders end with "/".
- ${severalFilesAdvice}`

const parameters = Schema.Struct({
  filePath: Schema.String.annotate({ description: "The absolute path to the file or directory to read" }),
  offset: Schema.optionalKey(
    Schema.Natural.annotate({ description: "The line number to start reading from (1-indexed)" })
  ),
  limit: Schema.optionalKey(
    Schema.Natural.annotate({ description: `The maximum number of lines to read (defaults to ${DEFAULT_READ_LIMIT})` })
  )
})

export const ReadTool = define(
  "read",
  Effect.gen(function* () {
    // The services are taken once, when the tool is set up, and the functions below share them
    // across calls.
    const documents = yield* Documents
    const fs = yield* FSUtil
    const instructions = yield* Instruction
    const knownFiles = yield* KnownFiles
    const lsp = yield* LSP
    // Gives helpers that require the file system the one obtained above, so that `execute` doesn't
    // pass the requirement on to its caller.
    const withFileSystem = Effect.provideService(FSUtil, fs)

    // Both the listing and the suggestions for a missing file get their names here. A name that
    // the rules hide from the model therefore appears in neither.
    const entriesOf = Effect.fnUntraced(function* (folder: string, context: ToolContext) {
      const disclosed = yield* disclosureIn(context, folder)
      return (yield* fs.readDirectoryEntries(folder)).filter(({ name }) => disclosed.canSeeName(name))
    })

    const list = Effect.fn("ReadTool.list")(function* (folder: string, context: ToolContext) {
      const names = yield* Effect.forEach(
        yield* entriesOf(folder, context),
        ({ name, type }) => {
          // The entry of a link doesn't tell what it points to, so only links cost another look at
          // the disk.
          const isFolder = type === "symlink" ? fs.isDir(join(folder, name)) : Effect.succeed(type === "directory")
          return Effect.map(isFolder, (yes) => (yes ? `${name}/` : name))
        },
        { concurrency: 32 }
      )
      // Sorts by the rules of the default locale rather than by character codes, which would put
      // all capitals before small letters.
      return names.toSorted(new Intl.Collator().compare)
    })

    // Never succeeds: it ends in the error for a missing file, with up to three similar names from
    // the same folder.
    const miss = Effect.fn("ReadTool.miss")(function* (path: string, context: ToolContext) {
      const folder = dirname(path)
      const wanted = normalizeForSearch(basename(path))
      // If the folder is missing too or can't be read, there are just no suggestions. The model
      // still learns that the file wasn't found, instead of getting an error about the folder.
      const entries = yield* Effect.orElseSucceed(entriesOf(folder, context), () => [])
      // A name matches if it contains the wanted one or is contained in it, so a missing or an
      // additional ending does no harm. The first three matches are taken in the order of the
      // folder, not the closest ones.
      const similar = entries
        .map(({ name }) => name)
        .filter((name) => normalizeForSearch(name).includes(wanted) || wanted.includes(normalizeForSearch(name)))
        .slice(0, 3)
        .map((name) => join(folder, name))
      const suggestions = similar.length === 0 ? "" : `\n\nDid you mean one of these?\n${similar.join("\n")}`
      return yield* new ToolCallError({ reason: "notFound", message: `File not found: ${path}${suggestions}` })
    })

    /** Opens the file in the language servers in the background, so that they are ready when it is changed. */
    const warm = Effect.fn("ReadTool.warm")(function* (path: string) {
      // The work belongs to the scope of the instance, not to this call. It goes on after the tool
      // has returned, and ends at the latest when that scope closes.
      const { scope } = yield* currentInstance
      // Any failure is only logged, since reading a file must not depend on a language server.
      yield* lsp.touchFile(path).pipe(Effect.ignoreCause({ log: "Debug" }), Effect.forkIn(scope))
    })

    const readFolder = Effect.fnUntraced(function* (path: string, title: string, context: ToolContext) {
      const names = yield* list(path, context)
      // An empty list would give an empty output, which the model couldn't tell from a failed
      // call.
      const output = names.length === 0 ? "The folder is empty." : names.join("\n")
      return { title, output, metadata: { loaded: [], display: { type: "directory" } } }
    })

    const readMedia = Effect.fnUntraced(function* (
      path: string,
      title: string,
      { mime, size, isUnseen }: { readonly mime: string; readonly size: number; readonly isUnseen: boolean }
    ) {
      // Checked before the file is loaded, as all of it is held in memory and Base64 adds a third:
      // 20 MB become about 27. The size in the message is rounded up, so that one byte too many
      // reads as 21 MB and not as 20.
      if (size > maxMediaBytes) {
        const megabytes = Math.ceil(size / 1024 / 1024)
        return yield* new ToolCallError({
          reason: "tooLarge",
          message: `${path} is too large to be shown: ${megabytes} MB, where 20 MB are possible.`
        })
      }
      const url = `data:${mime};base64,${Buffer.from(yield* fs.readFile(path)).toString("base64")}`
      return {
        ...resultWithoutText(title, attachedFile, isUnseen),
        attachments: [{ type: "file" as const, mime, url, filename: basename(path) }]
      }
    })

    /** Reads the wanted lines from a file that contains the text of `path`. */
    const readPage = Effect.fnUntraced(function* (
      path: string,
      file: string,
      sample: Uint8Array,
      { offset: wanted, limit }: typeof parameters.Type
    ) {
      // `||` also replaces 0, which `??` would keep. Line numbers start at 1, and the numbering of
      // the output builds on this value.
      const offset = wanted || 1
      const window = yield* withFileSystem(requestedLines(file, sample, { offset: wanted, limit }, DEFAULT_READ_LIMIT))
      // An empty file counts as having one line here, so offset 1 passes and the output says that
      // the file is empty. Offset 2 fails, and so does offset 4 in a file of three lines.
      if (offset > Math.max(window.count, 1)) {
        return yield* new ToolCallError({
          reason: "invalid",
          message: `Line ${offset} is beyond the end of ${path}, which has ${window.count} lines.`
        })
      }
      return { window, offset }
    })

    const resultOf = Effect.fnUntraced(function* (
      path: string,
      title: string,
      {
        window,
        offset,
        textPath
      }: { readonly window: RequestedLines; readonly offset: number; readonly textPath?: string },
      { messageID, messages }: ToolContext,
      metadata: JsonRecord
    ) {
      // Looks for instructions by `path`, even if the lines come from the extracted text of a
      // document, which is another file.
      const files = yield* instructions.resolve({ file: path, messageID, messages })
      // `metadata` is spread last, so a caller's entry would replace `truncated` or `loaded`. Here
      // `truncated` only means that lines follow the window; shortened lines don't count.
      return {
        title,
        output: [
          ...numberLines(window, offset, textPath),
          ...window.notes.map((note) => `(${note})`),
          ...files.map(instructionText)
        ].join("\n\n"),
        metadata: { truncated: window.more, loaded: files.map((file) => file.path), ...metadata }
      }
    })

    const readText = Effect.fnUntraced(function* (
      path: string,
      title: string,
      sample: Uint8Array,
      args: typeof parameters.Type,
      context: ToolContext
    ) {
      // The version is taken before reading, so that a concurrent write counts as a change that the model hasn't seen.
      const version = yield* withFileSystem(versionOf(path, sample))
      // A text file is its own source of text, hence the same path twice. An offset beyond the end
      // fails here, before anything is recorded as read.
      const page = yield* readPage(path, path, sample, args)
      const { window, offset } = page
      yield* knownFiles.recordRead(
        context,
        yield* Effect.promise(() => resolveLinks(path)),
        version,
        completeLines(window, offset)
      )
      // Returns as soon as the background work is started, so the model doesn't wait for the
      // language servers.
      yield* warm(path)
      const display = {
        type: "file",
        text: window.raw.join("\n"),
        truncated: window.more || window.shortened.length > 0 || offset > 1,
        lineStart: offset
      }
      return yield* resultOf(path, title, page, context, { display })
    })

    /** Doesn't make the file known to the tools that edit text: its lines are not those of the file. */
    const readDocument = Effect.fnUntraced(function* (
      path: string,
      title: string,
      format: DocumentFormat,
      args: typeof parameters.Type,
      context: ToolContext
    ) {
      // The size is checked first, because the whole document is loaded into memory to extract its
      // text.
      if ((yield* fs.stat(path)).size > maxDocumentBytes)
        return yield* new ToolCallError({
          reason: "tooLarge",
          message: `The text of ${path} can't be read. The file is larger than 200 MB.`
        })
      const textPath = yield* documents.textFile({ name: path, format }, yield* fs.readFile(path))
      // The sample comes from the extracted text and not from the document, since it has to belong
      // to the file whose lines are read. Errors still name the document.
      const page = yield* readPage(path, textPath, yield* withFileSystem(readSample(textPath)), args)
      // With `textPath`, the note about the remaining lines can point the model to a file that
      // grep can search.
      return yield* resultOf(path, title, { ...page, textPath }, context, { display: noDisplay, isTextOnly: true })
    })

    return {
      description,
      parameters,
      execute: Effect.fnUntraced(function* (args: typeof parameters.Type, context: ToolContext) {
        const instance = yield* currentInstance
        const path = yield* findPath(instance.directory, args.filePath)
        const title = projectPath(instance, path)
        // Comes before any look at the content. An empty answer means that nothing exists at the
        // path, and only an exact `true` counts as a bypass.
        const found = yield* askFile(context, fs, path, { bypass: context.extra.bypassCwdCheck === true })
        if (!found) return yield* miss(path, context)

        const { type, size } = found
        if (type === "Directory") return yield* readFolder(path, title, context)
        // Reading a pipe or a device may never end.
        if (type !== "File")
          return yield* new ToolCallError({ reason: "notFound", message: `${path} is neither a file nor a folder.` })
        // The kind of file depends on its name and these first bytes. A text file gets the same
        // sample passed on, so it isn't read again.
        const sample = yield* readSample(path).pipe(withFileSystem)
        const kind = fileKind(path, sample)
        switch (kind.type) {
          case "media": {
            const isPDF = kind.mime === PDF_MIME
            const isUnseen = !mayShow(isPDF ? "pdf" : "image", context)
            // Nothing runs yet: `media` and `text` only describe the work, and just the one that
            // is yielded is carried out. The size limit for attachments thus can't fail a large
            // PDF that is read as text.
            const media = readMedia(path, title, { mime: kind.mime, size, isUnseen })
            // A picture has no text to fall back on, so it is attached even if the model can't see
            // it, and marked as unseen.
            if (!isPDF) return yield* media
            const text = readDocument(path, title, "pdf", args, context)
            // The text of a large PDF can still be read in parts.
            if (isUnseen || size > maxMediaBytes) return yield* text
            // Only an unreadable document, such as a scan without text, falls back to the
            // attachment. Other errors, like an offset beyond the end, reach the model. Without a
            // wanted part, the PDF is attached whole.
            return yield* isPartWanted(args) ? Effect.catchTag(text, "UnreadableDocumentError", () => media) : media
          }
          case "document":
            return yield* readDocument(path, title, kind.format, args, context)
          case "artifact":
            // Beyond the sample nothing is read, so the file doesn't become known to the editing
            // tools either.
            return resultWithoutText(title, handedToPreview, true)
          case "binary":
            return yield* new ToolCallError({ reason: "binary", message: `Cannot read binary file: ${path}` })
          case "text":
            return yield* readText(path, title, sample, args, context)
        }
      })
    }
  })
)

/**
 * Whether the model wants a part of a PDF, which it gets as text: a long one has more pages than providers accept. Some
 * models always send the defaults.
 */
export const isPartWanted = ({ offset = 1, limit }: Pick<typeof parameters.Type, "offset" | "limit">) =>
  offset > 1 || (limit || DEFAULT_READ_LIMIT) < DEFAULT_READ_LIMIT

/** Without a model, the file is attached to a prompt, and each request shows it as its model can take it. */
const mayShow = (kind: "image" | "pdf", { extra }: ToolContext) => extra.model?.capabilities.input[kind] !== false

/**
 * The tool returns this without waiting for the preview, so it can't say whether the file was
 * displayed.
 */
const handedToPreview =
  "The file was handed to the user's preview; whether it could be displayed is not known here. Its content was not read. Convert it with a command to get at its text."

/** The user's preview loads the file itself. */
const noDisplay = { type: "file", text: "", truncated: true, lineStart: 1 }

/** `isUnseen` tells the user that the model gets nothing of the file. */
const resultWithoutText = (title: string, output: string, isUnseen: boolean) => ({
  title,
  output,
  metadata: { truncated: false, loaded: [], display: noDisplay, ...(isUnseen && { isUnseen }) }
})
