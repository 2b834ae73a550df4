// Reads the beginning of a file or a range of its lines, without loading the rest.

import { Effect, Stream } from "effect"
import { guessEncoding } from "#server/runtime/file/encoding.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { SAMPLE_BYTES } from "#server/tool/file/kind.ts"
import { makeLineReader } from "#server/tool/read/line-window.ts"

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
  return window.end()
})
