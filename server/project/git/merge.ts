import { writeFile } from "node:fs/promises"
import { join } from "node:path"
import { Effect } from "effect"
import { guessEncoding } from "#common/encoding/encoding.ts"
import { runGit } from "#server/project/git/run.ts"
import { scratchFolder, tryFileWork } from "#server/project/git/scratch-folder.ts"

/**
 * Merges two versions of a text, line by line and byte for byte. Returns undefined if both have changed the same or
 * neighbouring lines, or if one of them is no text.
 */
export const mergeTexts = Effect.fnUntraced(function* (base: Uint8Array, one: Uint8Array, other: Uint8Array) {
  const versions = [one, base, other]
  if (versions.some(isBinary)) return undefined
  const folder = yield* scratchFolder
  yield* tryFileWork(() => Promise.all(versions.map((bytes, index) => writeFile(join(folder, `${index}`), bytes))))
  const { exitCode, stdout } = yield* runGit(["merge-file", "-p", "--quiet", "0", "1", "2"], { cwd: folder })
  return exitCode === 0 ? stdout : undefined
}, Effect.scoped)

/** Whether the lines can't be told apart: in UTF-16, a line break is not a byte of its own. */
export const isBinary = (bytes: Uint8Array) =>
  bytes.includes(0) || guessEncoding(bytes.subarray(0, 2)).startsWith("utf-16")
