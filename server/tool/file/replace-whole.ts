// Replaces the whole content of a file.

import { Result, Schema } from "effect"
import type { ToolFailureReason } from "#common/tool/tool-failure.ts"
import { describeLines } from "#server/history/known-files.ts"
import type { ToolCallError } from "#server/tool/call-error.ts"
import { asText } from "#server/tool/file/change.ts"
import { newFile, splitBom, withPlainLineEnds } from "#server/tool/file/text.ts"
import type { Plan, UnreadFiles } from "#server/tool/file/transaction.ts"

export class FileChangedError extends Schema.TaggedError<FileChangedError>()("FileChangedError", {
  path: Schema.String
}) {
  /**
   * Both errors of this file carry a `reason`, which tells the two cases apart without parsing the
   * message.
   */
  readonly reason: ToolFailureReason = "changed"
  override get message() {
    return `${this.path} was changed in the meantime: by the user, another program or a command of yours. Nothing was written. Read the whole file again, and keep what is new in it.`
  }
}

export class UnreadFileError extends Schema.TaggedError<UnreadFileError>()("UnreadFileError", {
  path: Schema.String,
  count: Schema.Int,
  /** Such as "lines 2001 to 3000 are". */
  missing: Schema.String
}) {
  readonly reason: ToolFailureReason = "unread"
  override get message() {
    const size = this.count === 1 ? "1 line" : `${this.count} lines`
    return `${this.path} has ${size}, and ${this.missing} not in this conversation. Nothing was written. Read what is missing and keep what is to stay, change only a part of the file, or choose another name.`
  }
}

/** Fails unless the model knows all of the text that would be lost. */
export function assertKnown(path: string, changed: ReadonlySet<string>, unread: UnreadFiles) {
  const { missing = [], count = 0 } = unread.get(path) ?? {}
  // True if some lines are known and others missing. Of 3000 lines, a gap from 2001 to 3001
  // (`next` is exclusive) counts as partly read, so the error names the lines even if the file has
  // changed too. A gap from 1 to 3001 covers everything; a changed file is then reported as
  // changed. A path without an entry has no gap and passes unless it has changed.
  const isPartlyRead = missing.length > 0 && !(missing[0]!.first === 1 && missing[0]!.next === count + 1)
  if (changed.has(path) && !isPartlyRead) return Result.fail(new FileChangedError({ path }))
  if (missing.length === 0) return Result.void
  return Result.fail(new UnreadFileError({ path, count, missing: describeLines(missing) }))
}

/** Keeps the encoding, byte-order mark and line endings of the old text. */
export const replaceWhole =
  (path: string, content: string): Plan<FileChangedError | UnreadFileError | ToolCallError> =>
  (found, changed, unread) =>
    Result.gen(function* () {
      // The mark is taken off first, so it can't make equal texts look different. It is kept if
      // either the old file or the new content has one.
      const { bom, text } = splitBom(content)
      const before = found.get(path)
      const old = before && (yield* asText(before))
      const format = old?.format ?? newFile
      const after = { text: withPlainLineEnds(text, format), format: { ...format, bom: format.bom || bom } }
      // Nothing is lost if the file has this text already.
      if (old?.text !== after.text) yield* assertKnown(path, changed, unread)
      // For a new file the key `before` is left out. `FileMutation` announces a change without it
      // as an added file.
      return [{ path, ...(before !== undefined && { before }), after }]
    })
