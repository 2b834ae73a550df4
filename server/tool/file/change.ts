// What a tool finds in files, and what it wants them to hold.

import { Result } from "effect"
import { fileDiff } from "#server/tool/file/diff.ts"
import type { TextFile, TextFileError } from "#server/tool/file/text.ts"

/** Can be moved and deleted, but not changed. */
interface BinaryFile {
  readonly bytes: Uint8Array
  /** Why it is no text. */
  readonly error: TextFileError
}

export type FileContent = TextFile | BinaryFile

/** What the files hold, by path; one that doesn't exist is not there. */
export type Files = ReadonlyMap<string, FileContent>

/** All paths are absolute. Without `before` the file is new, without `after` it goes. */
export interface FileChange {
  readonly path: string
  readonly movedFrom?: string
  readonly before?: FileContent
  readonly after?: FileContent
}

export const isText = (file: FileContent | undefined): file is TextFile => file !== undefined && "text" in file

export const asText = (file: FileContent): Result.Result<TextFile, TextFileError> =>
  isText(file) ? Result.succeed(file) : Result.fail(file.error)

export const diffOf = ({ path, before, after }: FileChange) => fileDiff(path, textOf(before), textOf(after))

const textOf = (file: FileContent | undefined) => (isText(file) ? file.text : "")
