// The worker of PDF.js, with a limit to what a packed stream unpacks to. Otherwise 2 MB could take all memory.

import "pdfjs-dist/legacy/build/pdf.worker.min.mjs"

/** Enough for the picture of an A3 page at 600 dpi in colour, even if it is blank. */
const BASE_BYTES = 256 * 1024 * 1024
/** Pictures and plots are packed to a tenth at best. */
const MAX_RATIO = 32
/** The browser unpacks the whole of a piece before it passes anything on. */
const PIECE_BYTES = 16 * 1024

/**
 * PDF.js reads the length of unpacked data at once. Where that fails, it reports the page. After an error of the stream,
 * it would unpack the data itself.
 */
const tooLarge = {
  byteLength: 0,
  get length(): number {
    throw new Error("A stream unpacks to too much data")
  }
}

globalThis.DecompressionStream = new Proxy(DecompressionStream, {
  construct(Native, [format]: ConstructorParameters<typeof DecompressionStream>) {
    let remainingBytes = BASE_BYTES
    const packed = new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
      transform(chunk, controller) {
        remainingBytes += MAX_RATIO * chunk.length
        for (let at = 0; at < chunk.length; at += PIECE_BYTES) controller.enqueue(chunk.subarray(at, at + PIECE_BYTES))
      }
    })
    const chunks: Uint8Array<ArrayBuffer>[] = []
    const limited = new TransformStream<Uint8Array<ArrayBuffer>, unknown>({
      transform(chunk, controller) {
        remainingBytes -= chunk.length
        chunks.push(chunk)
        if (remainingBytes >= 0) return
        chunks.length = 0
        controller.enqueue(tooLarge)
        controller.terminate()
      },
      // A single chunk is taken as it is.
      flush: async (controller) => controller.enqueue(new Uint8Array(await new Blob(chunks).arrayBuffer()))
    })
    const readable = packed.readable.pipeThrough(new Native(format)).pipeThrough(limited)
    return { writable: packed.writable, readable }
  }
})
