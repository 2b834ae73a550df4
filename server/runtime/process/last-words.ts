import type { Readable } from "node:stream"
import { readableText } from "#server/runtime/file/encoding.ts"

/**
 * Reads an error output to its end, as a full pipe would stop the program, and gives the last of it. What Windows itself
 * says there is in the system's old encoding.
 */
export function lastWords(output: Readable, maxBytes = 2000) {
  let bytes = Buffer.alloc(0)
  output.on("data", (chunk: Buffer) => (bytes = Buffer.from(Buffer.concat([bytes, chunk]).subarray(-maxBytes))))
  // The first character may be cut.
  return () =>
    readableText(bytes)
      .replace(/^\uFFFD+/, "")
      .trim()
}
