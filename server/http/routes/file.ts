// Routes that list, read and search the files of a folder without opening it.

import { isUtf8 } from "node:buffer"
import { access } from "node:fs/promises"
import { basename, dirname, join, relative, resolve } from "node:path"
import { Effect, IgnoreFile, PathFilter, Schema, Stream } from "effect"
import { HttpServerResponse } from "effect/http"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, OpenApi } from "effect/http-api"
import { guess } from "#common/encoding/encoding.ts"
import { MAX_SHOWN_BYTES } from "#common/limits.ts"
import { listNewestFiles } from "#common/node/newest-files.ts"
import {
  EntryType,
  FileContent,
  type FileMatch,
  FileNode,
  FileStatus,
  LegacyMatch,
  ListedFile
} from "#common/records/file.ts"
import { JsonRecord } from "#common/records/json-schema.ts"
import { Folder, FolderMiddleware } from "#server/http/folder.ts"
import { api, operation } from "#server/http/route.ts"
import { WorkspaceRoutingMiddleware, WorkspaceRoutingQuery } from "#server/http/workspace/routing.ts"
import { FileSystem } from "#server/project/file/file-system.ts"
import { assertInside } from "#server/project/file/resolve-inside.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { mimeType, withSlashes } from "#server/runtime/file/path.ts"
import { resolveLinks } from "#server/runtime/file/real-path.ts"
import { projectRoot } from "#server/runtime/instance/instance.ts"

/**
 * Counted in UTF-16 code units of the string, not in bytes. It is both the threshold above which a
 * response is streamed and the length of one slice. Base64 of 196,608 bytes has exactly 262,144
 * characters, so it is still sent at once.
 */
const PIECE_LENGTH = 256 * 1024

const FileQuery = { ...WorkspaceRoutingQuery, path: Schema.String }
/**
 * `dirs` is a string literal and not a boolean, so the handler compares it with "false". A limit
 * outside 1 to 200 fails the schema before the handler runs, and a missing one becomes 10 there.
 */
const FindFileQuery = {
  ...WorkspaceRoutingQuery,
  query: Schema.String,
  dirs: Schema.optionalKey(Schema.Literals(["true", "false"])),
  type: Schema.optionalKey(EntryType),
  limit: Schema.optionalKey(Schema.Int.check(Schema.isBetween({ minimum: 1, maximum: 200 })))
}

export const FileGroup = HttpApiGroup.make("file")
  .add(
    HttpApiEndpoint.get("findText", "/find", {
      query: { ...WorkspaceRoutingQuery, pattern: Schema.String },
      success: Schema.Array(LegacyMatch).annotate({ description: "Matches" })
    }).annotateMerge(
      operation("find.text", "Find text", "Search the files for a regular expression; ten lines at most.")
    ),
    HttpApiEndpoint.get("findFile", "/find/file", {
      query: FindFileQuery,
      success: Schema.Array(Schema.String).annotate({ description: "File paths" })
    }).annotateMerge(
      operation("find.files", "Find files", "Search for files and directories by name, the best first.")
    ),
    HttpApiEndpoint.get("findSymbol", "/find/symbol", {
      query: { ...WorkspaceRoutingQuery, query: Schema.String },
      success: Schema.Array(JsonRecord).annotate({ description: "Symbols" })
    }).annotateMerge(operation("find.symbols", "Find symbols", "Always empty: no language server is asked.")),
    HttpApiEndpoint.get("list", "/file", {
      query: FileQuery,
      success: Schema.Array(FileNode).annotate({ description: "Files and directories" })
    }).annotateMerge(operation("file.list", "List files", "List what a directory holds.")),
    HttpApiEndpoint.get("newest", "/file/newest", {
      query: WorkspaceRoutingQuery,
      success: Schema.Array(ListedFile).annotate({ description: "Files, the newest first" })
    }).annotateMerge(
      operation("file.newest", "List the newest files", "The 500 files below the folder that were changed last.")
    ),
    HttpApiEndpoint.get("content", "/file/content", {
      query: FileQuery,
      success: FileContent.annotate({ description: "File content" })
    }).annotateMerge(
      operation("file.read", "Read file", "A file's exact text, or its bytes in base64; beyond 32 MiB only its size.")
    ),
    HttpApiEndpoint.get("status", "/file/status", {
      query: WorkspaceRoutingQuery,
      success: Schema.Array(FileStatus).annotate({ description: "File status" })
    }).annotateMerge(operation("file.status", "Get file status", 'Always empty: "/vcs/status" lists changed files.'))
  )
  .middleware(FolderMiddleware)
  .middleware(WorkspaceRoutingMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "file", description: "Experimental HttpApi file routes." }))

/**
 * The helpers declared as constants further down are read when a request runs a handler, after the
 * module has loaded. Reading one of them directly while the module loads would throw.
 */
export const FileHandlers = HttpApiBuilder.group(api.add(FileGroup), "file", (handlers) =>
  handlers.handleAll({
    findText: Effect.fn("FileHttpApi.findText")(function* ({ query: { pattern } }) {
      // The inner yield gets the file system of the request's folder, the outer one runs the
      // search. The endpoint declares no error, so `orDie` turns a failed search into a defect.
      const matches = yield* Effect.orDie((yield* folderFileSystem).grep({ pattern, limit: 10 }))
      return matches.map(toLegacyMatch)
    }),

    findFile: Effect.fn("FileHttpApi.findFile")(function* ({ query: { query, dirs, limit = 10, ...wanted } }) {
      const { directory } = yield* Folder
      // An explicit `type` wins over `dirs`: "type=directory&dirs=false" still looks for
      // directories. With neither, or with "dirs=true", the kind stays undefined and the search
      // isn't narrowed.
      const type = wanted.type ?? (dirs === "false" ? "file" : undefined)
      const start = performance.now()
      // Spreading an undefined `type` adds no key, so the search gets either a real type or no
      // such option.
      const found = yield* Effect.orDie((yield* folderFileSystem).find({ query, limit, ...(type && { type }) }))
      const duration = Math.round(performance.now() - start)
      yield* Effect.logInfo("find file", { query, type, directory, limit, results: found.length, duration })
      return found.map(({ path }) => path)
    }),

    findSymbol: Effect.fn("FileHttpApi.findSymbol")(() => Effect.succeed([])),

    list: Effect.fn("FileHttpApi.list")(function* ({ query: { path } }) {
      const { directory } = yield* Folder
      const entries = yield* (yield* folderFileSystem).list({ path })
      // The patterns are read and parsed once for each request, then applied to each entry.
      const isIgnored = yield* makeIgnoreCheck(yield* rootOf(directory))
      return entries.map(({ path, type }) => {
        // Entry paths are relative to the folder, even when a subdirectory is listed. Ignore
        // patterns start from the root of the working tree instead, so the check needs the
        // absolute path: "src/a.ts" in /repo/app becomes /repo/app/src/a.ts, which is
        // "app/src/a.ts" seen from /repo.
        const absolute = resolve(directory, path)
        return { name: basename(path), path, absolute, type, ignored: isIgnored(absolute, type) }
      })
    }),

    newest: Effect.fn("FileHttpApi.newest")(function* () {
      const { directory } = yield* Folder
      // Unreadable entries don't fail the request. They are gathered here and logged in one
      // warning after the walk, while the other files are still returned.
      const unreadable: { path: string; error: unknown }[] = []
      const onUnreadable = (path: string, error: unknown) => void unreadable.push({ path, error })
      const files = yield* Effect.promise(() => listNewestFiles(directory, { onUnreadable }))
      if (unreadable.length > 0) yield* Effect.logWarning("left entries out of a folder's files", { unreadable })
      return files
    }),

    content: Effect.fn("FileHttpApi.content")(function* ({ query: { path } }) {
      const { directory } = yield* Folder
      // A missing file is answered as an empty text instead of an error. This has to come before
      // the size is asked for, which needs an existing file.
      if (yield* isMissing(directory, path)) return { type: "text" as const, content: "", mimeType: mimeType(path) }
      // The size is checked before reading, so a file above the limit isn't loaded into memory.
      // Its response has empty content and `omittedSize`, which tells it from a file that is
      // really empty.
      const omittedSize = yield* (yield* folderFileSystem).size({ path })
      if (omittedSize > MAX_SHOWN_BYTES)
        return { type: "binary" as const, content: "", omittedSize, mimeType: mimeType(path) }
      // This Buffer is a view of the same memory, not a copy. The offset and length are needed
      // because the bytes may be a part of a larger ArrayBuffer.
      const { content, mime } = yield* (yield* folderFileSystem).read({ path })
      const response = toContent(Buffer.from(content.buffer, content.byteOffset, content.length), mime)
      // The length compared is that of the encoded text, so base64 reaches the threshold with
      // fewer bytes. A response object is sent as it stands, so `sendInPieces` must itself write
      // JSON that fits FileContent.
      return response.content.length > PIECE_LENGTH ? sendInPieces(response) : response
    }),

    status: Effect.fn("FileHttpApi.status")(() => Effect.succeed([]))
  })
)

/**
 * An effect and not a value: each use looks up the folder of the request that is running.
 */
export const folderFileSystem = Effect.flatMap(Folder, ({ directory }) =>
  FileSystem.use((system) => system.of(directory))
)

/** Returns the root of the working tree. This doesn't start git, since the folder may be untrusted. */
const rootOf = Effect.fnUntraced(function* (directory: string) {
  // `dirname` turns /repo/.git into /repo, whether the marker is a directory or a file. If none is
  // found, "/" is passed as the working tree and `projectRoot` decides.
  const [marker] = yield* FSUtil.use((fs) => fs.up({ targets: [".git"], start: directory }))
  return projectRoot({ directory, worktree: marker === undefined ? "/" : dirname(marker) })
})

/** Whether a file doesn't exist. An unreadable file counts as existing. */
export const isMissing = Effect.fnUntraced(function* (folder: string, path: string) {
  // This check takes the path as written: "../x" in /w resolves to /x, which is outside.
  const absolute = yield* assertInside(folder, resolve(folder, path))
  // Behind a link that leaves the folder, the response must not reveal whether a file exists.
  const [realFolder, realFile] = yield* Effect.promise(() =>
    Promise.all([resolveLinks(folder), resolveLinks(absolute)])
  )
  // Both sides must have their links resolved. If the folder itself is reached through a link,
  // comparing its unresolved path with the real file would refuse files that are inside.
  yield* assertInside(realFolder, realFile)
  // ENOTDIR means that a parent in the path is a file, as in "a.txt/b", so nothing can exist
  // there. After other errors, such as EACCES, the caller goes on to the actual read, which can
  // report the problem.
  return yield* Effect.promise(() =>
    access(absolute).then(
      () => false,
      ({ code }: NodeJS.ErrnoException) => code === "ENOENT" || code === "ENOTDIR"
    )
  )
})

/**
 * Only the shape changes: texts are wrapped in objects and two fields renamed, while line, offset
 * and the bounds of submatches keep their values.
 */
const toLegacyMatch = ({ entry, text, line, offset, submatches }: FileMatch): LegacyMatch => ({
  path: { text: entry.path },
  lines: { text },
  line_number: line,
  absolute_offset: offset,
  submatches: submatches.map(({ text, start, end }) => ({ match: { text }, start, end }))
})

/** Longer lists of patterns would fill the memory. */
const MAX_IGNORE_BYTES = 64 * 1024

/**
 * Reads the patterns at the root alone, not those in subdirectories, and returns a synchronous
 * function that can be called for many entries.
 */
const makeIgnoreCheck = Effect.fnUntraced(function* (root: string) {
  const fs = yield* FSUtil
  // A file that can't be read, for instance because it doesn't exist, counts as an empty list of
  // patterns.
  const read = (name: string) =>
    fs.readFile(join(root, name), { maxBytes: MAX_IGNORE_BYTES }).pipe(
      Effect.map((bytes) => Buffer.from(bytes).toString()),
      Effect.orElseSucceed(() => "")
    )
  // The order matters, since the last matching pattern decides: "*.log" in .gitignore followed by
  // "!keep.log" in .ignore leaves keep.log visible. The line break keeps the last pattern of one
  // file from merging with the first of the next.
  const filter = IgnoreFile.gitignore((yield* Effect.forEach([".gitignore", ".ignore"], read)).join("\n"))
  // Patterns are written with forward slashes, so Windows paths are converted first. The directory
  // flag is needed for patterns such as "build/", which match a directory but not a file of that
  // name.
  return (path: string, type: EntryType) =>
    PathFilter.excludes(filter, withSlashes(relative(root, path)), { directory: type === "directory" })
})

/** Text is sent unchanged, since pages count its lines. They also decode what may be in another encoding. */
const toContent = (bytes: Buffer, mimeType: string): FileContent =>
  isCertainlyUtf8(bytes)
    ? { type: "text", content: bytes.toString(), mimeType }
    : { type: "binary", content: bytes.toString("base64"), encoding: "base64", mimeType }

function isCertainlyUtf8(bytes: Buffer) {
  // A zero byte is valid UTF-8, so it needs a test of its own. Both tests come before the guess,
  // which then sees only valid UTF-8.
  if (bytes.includes(0) || !isUtf8(bytes)) return false
  // Valid UTF-8 isn't proof: ISO-2022-JP, for one, consists of ASCII bytes alone. A doubtful guess
  // therefore sends the bytes as base64 and leaves the decoding to the page.
  const { encoding, isDoubtful } = guess(bytes)
  return encoding === "utf-8" && !isDoubtful
}

/** Encodes a long text as JSON in pieces. Doing it at once would block the server. */
function sendInPieces({ content, ...rest }: FileContent) {
  // A generator encodes a slice only when the stream asks for it.
  const pieces = function* () {
    // Cuts the closing brace off the other fields and opens the content string: {"type":"text"}
    // becomes {"type":"text","content":" and the last piece closes both. The comma is valid
    // because `type` is present in each response.
    yield `${JSON.stringify(rest).slice(0, -1)},"content":"`
    for (let at = 0; at < content.length; at += PIECE_LENGTH)
      yield JSON.stringify(content.slice(at, at + PIECE_LENGTH)).slice(1, -1)
    yield '"}'
  }
  // With one piece in a chunk, the fiber yields after each piece and other requests get their
  // turn. Larger chunks would encode several pieces in a row before the first yield.
  const json = Stream.fromIterable(pieces(), { chunkSize: 1 }).pipe(
    Stream.tap(() => Effect.yieldNow),
    Stream.encodeText
  )
  return HttpServerResponse.stream(json, { contentType: "application/json" })
}
