// Reads the beginning of a file or a range of its lines, without loading the rest.

import { Effect, type PlatformError, Stream } from "effect"
import { type Guess, guessEncoding } from "#common/encoding/encoding.ts"
import { isSheetText } from "#server/project/document/documents.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { SAMPLE_BYTES } from "#server/tool/file/kind.ts"
import { type LineWindow, makeLineReader } from "#server/tool/read/line-window.ts"

/** What the model first gets of a long table. Thousands of rows would fill its context window. */
const MAX_TABLE_LINES = 60
export const MAX_TABLE_BYTES = 16 * 1024

export const isTable = (path: string) => /\.(csv|tsv)$/i.test(path) || isSheetText(path)

export const readSample = Effect.fn("ReadTool.readSample")(function* (path: string) {
  const fs = yield* FSUtil
  return Buffer.concat(yield* Stream.runCollect(fs.stream(path, { bytes: SAMPLE_BYTES })))
})

/** Reads lines from `offset` on, in any encoding. */
export const fileLines = Effect.fn("ReadTool.lines")(function* (
  path: string,
  sample: Uint8Array,
  ...place: Parameters<typeof makeLineReader>
) {
  const fs = yield* FSUtil
  const window = makeLineReader(...place)
  const encoding = guessEncoding(sample)
  // The sample contains all of a short file.
  const bytes = sample.length < SAMPLE_BYTES ? Stream.succeed(sample) : fs.stream(path)
  const readable = encoding.startsWith("utf-16")
    ? bytes.pipe(Stream.decodeText({ encoding }), Stream.encodeText)
    : bytes
  yield* Stream.runForEachWhile(readable, (chunk) => Effect.sync(() => window.add(chunk)))
  const guess: Guess = readable === bytes ? window.guessEncoding() : { encoding }
  return { ...window.end(), encoding: guess }
})

interface LineRequest {
  readonly offset?: number | undefined
  readonly limit?: number | undefined
}

/** The notes tell the model what it can't see in the lines. */
export interface RequestedLines extends LineWindow {
  readonly notes: readonly string[]
}

/** Reads the lines that the model has asked for, by default the first ones up to `maxLines`. */
export const requestedLines = Effect.fnUntraced(function* (
  path: string,
  sample: Uint8Array,
  { offset, limit }: LineRequest,
  maxLines: number,
  maxBytes?: number
): Effect.fn.Return<RequestedLines, PlatformError.PlatformError, FSUtil> {
  // Some models always send the defaults.
  const isPartWanted = (offset && offset > 1) || (limit && limit < maxLines)
  if (isPartWanted || !isTable(path)) {
    const { encoding, ...window } = yield* fileLines(path, sample, offset || 1, limit || maxLines, maxBytes)
    return { ...window, notes: noteOnEncoding(encoding) }
  }
  const { encoding, ...window } = yield* fileLines(path, sample, 1, MAX_TABLE_LINES, MAX_TABLE_BYTES)
  return { ...window, cut: false, notes: [...(window.more ? [tableNote] : []), ...noteOnEncoding(encoding)] }
})

const tableNote =
  "This is the beginning of a table. To count or calculate, run a program that reads all of it instead of going on."

function noteOnEncoding({ encoding, isDoubtful, other }: Guess) {
  if (encoding === "utf-8" && !isDoubtful) return []
  const name = encoding.toUpperCase()
  if (other) return [`The file is shown as ${name} text, but could as well be ${other.toUpperCase()}.`]
  if (isDoubtful) return [`The file is shown as ${name} text, but its encoding is uncertain.`]
  return [`The file is encoded in ${name}. Edits keep that, but TeX and most programs expect UTF-8.`]
}
