// The types for the content of files before and after a tool's change.

import { Result } from "effect"
import type { Lines } from "#server/history/known-files.ts"
import type { ToolCallError } from "#server/tool/call-error.ts"
import { fileDiff } from "#server/tool/file/diff.ts"
import type { TextFile } from "#server/tool/file/text.ts"

/** A file that is not text. It can be moved and deleted, but not edited. */
interface BinaryFile {
  readonly bytes: Uint8Array
  /** Why it can't be edited as text. */
  readonly error: ToolCallError
}

export type FileContent = TextFile | BinaryFile

/** Contents by path. Files that don't exist are missing. */
export type Files = ReadonlyMap<string, FileContent>

/** All paths are absolute. `before` is missing for a new file, `after` for a deleted one. */
export interface FileChange {
  readonly path: string
  readonly movedFrom?: string
  readonly before?: FileContent
  readonly after?: FileContent
  /** The old text that the model has named to replace it. Absent if it has named whole lines. */
  readonly quoted?: string
  /** The lines that others have changed since the model read the file. Absent if there are none. */
  readonly newerLines?: readonly Lines[] | "unknown"
}

export const isText = (file: FileContent | undefined): file is TextFile => file !== undefined && "text" in file

export const asText = (file: FileContent): Result.Result<TextFile, ToolCallError> =>
  isText(file) ? Result.succeed(file) : Result.fail(file.error)

export const diffOf = ({ path, before, after }: FileChange) => fileDiff(path, textOf(before), textOf(after))

const textOf = (file: FileContent | undefined) => (isText(file) ? file.text : "")
