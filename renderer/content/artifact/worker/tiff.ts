import UTIF from "utif2"
import { serveWorkerJob } from "#renderer/content/artifact/worker/serve.ts"

const MAX_PIXELS = 20_000_000
const MAX_PAGES = 200

/** Offsets in the file. */
const HEADER = { byteOrder: 0, signature: 2, firstDirectory: 4 }
const LITTLE_ENDIAN = 0x4949
const SIGNATURE = 42
/** Each page has a directory: the number of its entries, the entries, and the offset of the next directory. */
const DIRECTORY_BYTES = { entryCount: 2, entry: 12 }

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
  const isLittleEndian = file.getUint16(HEADER.byteOrder) === LITTLE_ENDIAN
  if (file.getUint16(HEADER.signature, isLittleEndian) !== SIGNATURE) throw new Error("document")
  let directory = file.getUint32(HEADER.firstDirectory, isLittleEndian)
  for (let pages = 1; directory !== 0; pages++) {
    if (pages > MAX_PAGES) throw new Error("size")
    const entryCount = file.getUint16(directory, isLittleEndian)
    const end = directory + DIRECTORY_BYTES.entryCount + entryCount * DIRECTORY_BYTES.entry
    directory = file.getUint32(end, isLittleEndian)
  }
}
