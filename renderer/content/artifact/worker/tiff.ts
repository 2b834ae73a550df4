import UTIF from "utif2"
import { serveWorkerJob } from "#renderer/content/artifact/worker/serve.ts"

const MAX_PIXELS = 20_000_000
const MAX_PAGES = 200

// For CMYK pictures the decoder reads `window`, which a worker lacks.
Object.assign(globalThis, { window: globalThis })

serveWorkerJob(async ({ bytes, page }: { bytes: Uint8Array<ArrayBuffer>; page: number }) => {
  checkPages(new DataView(bytes.buffer))
  const directories = UTIF.decode(bytes.buffer)
  const directory = directories[page]
  const width = directory?.["t256"]?.[0] ?? 0
  const height = directory?.["t257"]?.[0] ?? 0
  if (!directory || width * height === 0 || width * height > MAX_PIXELS) throw new Error("size")

  UTIF.decodeImage(bytes.buffer, directory)
  const pixels = new Uint8ClampedArray(UTIF.toRGBA8(directory).buffer)
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext("2d")
  if (!context) throw new Error("preview")
  context.putImageData(new ImageData(pixels, width, height), 0, 0)
  return { blob: await canvas.convertToBlob({ type: "image/png" }), pages: directories.length }
})

/** Limits the number of pages: the decoder would follow a circular chain of pages until the memory is full. */
function checkPages(file: DataView) {
  const littleEndian = file.getUint16(0) === 0x4949
  if (file.getUint16(2, littleEndian) !== 42) throw new Error("document")
  for (let offset = file.getUint32(4, littleEndian), pages = 1; offset !== 0; pages++) {
    if (pages > MAX_PAGES) throw new Error("size")
    offset = file.getUint32(offset + 2 + 12 * file.getUint16(offset, littleEndian), littleEndian)
  }
}
