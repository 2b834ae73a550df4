import { Effect } from "effect"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Hash } from "#server/runtime/hash.ts"
import { SAMPLE_BYTES } from "#server/tool/file/kind.ts"

/** Reading all of a larger file would take longer than showing the model a page of it. */
const maxHashedBytes = 16 * 1024 ** 2

/**
 * A short text that changes with the content of a file, and not when a program saves it as it was. A `sample` is what has
 * been read of its beginning; of a short file it is all.
 */
export const versionOf = Effect.fnUntraced(function* (path: string, sample?: Uint8Array) {
  if (sample !== undefined && sample.length < SAMPLE_BYTES) return Hash.fast(sample)
  const fs = yield* FSUtil
  const { size, modifiedMs } = yield* fs.stat(path)
  return size > maxHashedBytes ? `${size} ${modifiedMs}` : Hash.fast(yield* fs.readFile(path))
})
