import { Effect } from "effect"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Hash } from "#server/runtime/hash.ts"
import { SAMPLE_BYTES } from "#server/tool/file/kind.ts"

/** Larger files are compared by size and date: hashing them would take longer than reading a page for the model. */
const maxHashedBytes = 16 * 1024 ** 2

/**
 * Returns a fingerprint that changes with the content of the file. `sample` is its beginning, if that has been read
 * already. A sample shorter than `SAMPLE_BYTES` is the whole file.
 */
export const versionOf = Effect.fnUntraced(function* (path: string, sample?: Uint8Array) {
  if (sample !== undefined && sample.length < SAMPLE_BYTES) return Hash.fast(sample)
  const fs = yield* FSUtil
  const { size, modifiedMs } = yield* fs.stat(path)
  return size > maxHashedBytes ? `${size} ${modifiedMs}` : Hash.fast(yield* fs.readFile(path))
})

/** Returns the same for a file whose content is known. The file may have been changed since by another program. */
export const versionOfContent = (path: string, content: Uint8Array) =>
  content.length > maxHashedBytes ? versionOf(path) : Effect.succeed(Hash.fast(content))
