// Limits what the packed streams of a PDF unpack to. pdf.js has no limit, and 2 MB can unpack to 2 GB.

import { hash } from "node:crypto"
import { brotliDecompressSync, inflateSync } from "node:zlib"

const MB = 2 ** 20
/** A thesis of a thousand pages unpacks to 60 MB. */
const BASE_BYTES = 64 * MB
/** Large plots are packed to a tenth, and unpacked twice. */
const MAX_RATIO = 32

const UNPACK: Record<string, typeof inflateSync> = { deflate: inflateSync, brotli: brotliDecompressSync }

let remainingBytes = 0
/** The hashes of the streams that were unpacked. The background of slides is unpacked again for each of them. */
const counted = new Set<string>()

/** Has to be called before each file. Returns a function that tells whether the limit was exceeded since. */
export function limitUnpacking(fileBytes: number) {
  remainingBytes = BASE_BYTES + MAX_RATIO * fileBytes
  counted.clear()
  return () => remainingBytes < 0
}

/** pdf.js unpacks with this global class. It has the whole stream in memory, so unpacking at once is twice as fast. */
globalThis.DecompressionStream = new Proxy(DecompressionStream, {
  construct(Native, [format]: ConstructorParameters<typeof DecompressionStream>) {
    const unpack = UNPACK[format]
    if (!unpack) return new Native(format)
    const packed: Uint8Array[] = []
    return new TransformStream<Uint8Array, Uint8Array>({
      transform: (chunk) => void packed.push(chunk),
      flush: (controller) => controller.enqueue(unpackWithinLimit(unpack, Buffer.concat(packed)))
    })
  }
})

/** Returns nothing beyond the limit. After an error, pdf.js would unpack the stream itself. */
function unpackWithinLimit(unpack: typeof inflateSync, packed: Uint8Array) {
  if (remainingBytes <= 0) return Buffer.alloc(0)
  const id = hash("sha1", packed)
  if (counted.has(id)) return unpack(packed)
  try {
    const bytes = unpack(packed, { maxOutputLength: remainingBytes })
    remainingBytes -= bytes.length
    counted.add(id)
    return bytes
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ERR_BUFFER_TOO_LARGE") throw error
    remainingBytes = -1
    return Buffer.alloc(0)
  }
}
