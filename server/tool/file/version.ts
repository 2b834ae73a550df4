import { Effect, Result } from "effect"
import type { FileVersion } from "#server/history/known-files.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Hash } from "#server/runtime/hash.ts"
import { SAMPLE_BYTES } from "#server/tool/file/kind.ts"
import { hashLines } from "#server/tool/file/newer-lines.ts"
import { decode } from "#server/tool/file/text.ts"

/** Larger files are compared by size and date: hashing them would take longer than reading a page for the model. */
const maxHashedBytes = 16 * 1024 ** 2
/** The line hashes are stored with each version that the model has seen. */
const maxComparedBytes = 1024 ** 2

/** `sample` is the beginning of the file, if that has been read already. One below `SAMPLE_BYTES` is the whole file. */
export const versionOf = Effect.fnUntraced(function* (path: string, sample?: Uint8Array) {
  if (sample !== undefined && sample.length < SAMPLE_BYTES) return yield* versionOfContent(path, sample)
  const fs = yield* FSUtil
  const { size } = yield* fs.stat(path)
  return size > maxHashedBytes ? { id: yield* dateID(path) } : yield* versionOfContent(path, yield* fs.readFile(path))
})

/** Returns the same for a file whose content is known. The file may have been changed since by another program. */
export const versionOfContent = Effect.fnUntraced(function* (path: string, content: Uint8Array) {
  const id = yield* idOfContent(path, content)
  if (content.length > maxComparedBytes) return { id }
  const text = yield* Effect.result(decode(content))
  return { id, ...(Result.isSuccess(text) && { lineHashes: hashLines(text.success.text) }) } satisfies FileVersion
})

export const idOfContent = (path: string, content: Uint8Array) =>
  content.length > maxHashedBytes ? dateID(path) : Effect.succeed(Hash.fast(content))

const dateID = (path: string) =>
  FSUtil.use((fs) => Effect.map(fs.stat(path), ({ size, modifiedMs }) => `${size} ${modifiedMs}`))
