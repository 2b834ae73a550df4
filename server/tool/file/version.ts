import { Effect } from "effect"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Hash } from "#server/runtime/hash.ts"

/** Reading all of a larger file would take longer than showing the model a page of it. */
const maxHashedBytes = 16 * 1024 ** 2

/** A short text that changes with the content of a file, and not when a program saves it as it was. */
export const versionOf = Effect.fnUntraced(function* (path: string) {
  const fs = yield* FSUtil
  const { size, modifiedMs } = yield* fs.stat(path)
  return size > maxHashedBytes ? `${size} ${modifiedMs}` : Hash.fast(yield* fs.readFile(path))
})
