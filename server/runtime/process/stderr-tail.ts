import type { Readable } from "node:stream"
import { decodeAnyEncoding } from "#common/encoding/encoding.ts"

/**
 * Reads a program's error output to the end, so that a full pipe never blocks it. Returns a function that returns its
 * last part. Guesses the encoding, because messages of Windows itself are not in UTF-8.
 */
export function captureStderrTail(output: Readable, maxBytes = 2000) {
  let bytes = Buffer.alloc(0)
  output.on("data", (chunk: Buffer) => (bytes = Buffer.from(Buffer.concat([bytes, chunk]).subarray(-maxBytes))))
  // The first character may be incomplete.
  return () =>
    decodeAnyEncoding(bytes)
      .replace(/^\uFFFD+/, "")
      .trim()
}
