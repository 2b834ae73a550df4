import { Schema } from "effect"

export const EntryType = Schema.Literals(["file", "directory"])
export type EntryType = typeof EntryType.Type

/** The path is relative to the folder that was listed or searched. The path of a directory ends with a separator. */
export const FileEntry = Schema.Struct({ path: Schema.String, type: EntryType }).annotate({
  identifier: "FileSystem.Entry"
})
export type FileEntry = typeof FileEntry.Type

/** `start` and `end` are byte offsets in the line. */
export const Submatch = Schema.Struct({ text: Schema.String, start: Schema.Natural, end: Schema.Natural }).annotate({
  identifier: "FileSystem.Submatch"
})
export type Submatch = typeof Submatch.Type

const PositiveInt = Schema.Int.check(Schema.isGreaterThan(0))

export const FileMatch = Schema.Struct({
  entry: FileEntry,
  line: PositiveInt,
  /** The byte offset of the line in the file. */
  offset: Schema.Natural,
  text: Schema.String,
  submatches: Schema.Array(Submatch)
}).annotate({ identifier: "FileSystem.Match" })
export type FileMatch = typeof FileMatch.Type

const limit = Schema.optionalKey(PositiveInt)
const path = Schema.optionalKey(Schema.String)

export const FindInput = Schema.Struct({ query: Schema.String, type: Schema.optionalKey(EntryType), limit }).annotate({
  identifier: "FileSystem.FindInput"
})
export type FindInput = typeof FindInput.Type

export const GlobInput = Schema.Struct({ pattern: Schema.String, path, limit }).annotate({
  identifier: "FileSystem.GlobInput"
})
export type GlobInput = typeof GlobInput.Type

export const GrepInput = Schema.Struct({
  pattern: Schema.String,
  path,
  include: Schema.optionalKey(Schema.String),
  limit
}).annotate({ identifier: "FileSystem.GrepInput" })
export type GrepInput = typeof GrepInput.Type

const Text = Schema.Struct({ text: Schema.String })

/** A match in the format of ripgrep's JSON output. */
export const LegacyMatch = Schema.Struct({
  path: Text,
  lines: Text,
  line_number: Schema.Natural,
  absolute_offset: Schema.Natural,
  submatches: Schema.Array(Schema.Struct({ match: Text, start: Schema.Natural, end: Schema.Natural }))
})
export type LegacyMatch = typeof LegacyMatch.Type

export const FileNode = Schema.Struct({
  name: Schema.String,
  path: Schema.String,
  absolute: Schema.String,
  type: EntryType,
  ignored: Schema.Boolean
}).annotate({ identifier: "FileNode" })
export type FileNode = typeof FileNode.Type

/** The path is relative to the folder that was listed, with slashes. */
export const ListedFile = Schema.Struct({
  path: Schema.String,
  name: Schema.String,
  /** In bytes. */
  size: Schema.Natural,
  /** The time of the last change, in milliseconds. */
  modified: Schema.Number
}).annotate({ identifier: "ListedFile" })
export type ListedFile = typeof ListedFile.Type

const FilePatch = Schema.Struct({
  oldFileName: Schema.String,
  newFileName: Schema.String,
  oldHeader: Schema.optionalKey(Schema.String),
  newHeader: Schema.optionalKey(Schema.String),
  hunks: Schema.Array(
    Schema.Struct({
      oldStart: Schema.Natural,
      oldLines: Schema.Natural,
      newStart: Schema.Natural,
      newLines: Schema.Natural,
      lines: Schema.Array(Schema.String)
    })
  ),
  index: Schema.optionalKey(Schema.String)
})

export const FileContent = Schema.Struct({
  type: Schema.Literals(["text", "binary"]),
  content: Schema.String,
  /** The size in bytes of a file that is too large to send. Its `content` is empty. */
  omittedSize: Schema.optionalKey(Schema.Natural),
  diff: Schema.optionalKey(Schema.String),
  patch: Schema.optionalKey(FilePatch),
  encoding: Schema.optionalKey(Schema.Literal("base64")),
  mimeType: Schema.optionalKey(Schema.String)
}).annotate({ identifier: "FileContent" })
export type FileContent = typeof FileContent.Type

export const FileStatus = Schema.Struct({
  path: Schema.String,
  added: Schema.Natural,
  removed: Schema.Natural,
  status: Schema.Literals(["added", "deleted", "modified"])
}).annotate({ identifier: "File" })
export type FileStatus = typeof FileStatus.Type
