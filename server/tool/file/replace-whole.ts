// Replaces the whole content of a file.

import { Result, Schema } from "effect"
import { asText } from "#server/tool/file/change.ts"
import { newFile, splitBom, type TextFileError, withPlainLineEnds } from "#server/tool/file/text.ts"
import type { Plan } from "#server/tool/file/transaction.ts"

export class FileChangedError extends Schema.TaggedError<FileChangedError>()("FileChangedError", {
  path: Schema.String
}) {
  override get message() {
    return `${this.path} was changed in the meantime: by the user, another program or a command of yours. Nothing was written. Read the whole file again, and keep what is new in it.`
  }
}

/** Keeps the encoding, byte-order mark and line endings of the old text. */
export const replaceWhole =
  (path: string, content: string): Plan<FileChangedError | TextFileError> =>
  (found, changed) =>
    Result.gen(function* () {
      if (changed.has(path)) return yield* Result.fail(new FileChangedError({ path }))
      const { bom, text } = splitBom(content)
      const before = found.get(path)
      const format = before === undefined ? newFile : (yield* asText(before)).format
      const after = { text: withPlainLineEnds(text, format), format: { ...format, bom: format.bom || bom } }
      return [{ path, ...(before !== undefined && { before }), after }]
    })
