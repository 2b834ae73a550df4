// Decodes and encodes PNG files. Electron's image functions are synchronous, which neither the browser nor sharp
// supports.

import { crc32, deflateSync, inflateSync } from "node:zlib"

/** Four bytes per pixel: red, green, blue and alpha. */
export type Pixels = { width: number; height: number; data: Uint8Array }

const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
/** The file goes on with chunks, each of which has the length of its contents, its name, the contents and a checksum. */
const chunkHeadBytes = 8
const checksumBytes = 4
/** The contents of the first chunk describe the image. */
const headerStart = signature.length + chunkHeadBytes
const headerEnd = headerStart + 13
/** Each row begins with the number of its predictor, and contains the differences from the predicted bytes. */
const filterBytes = 1

const samplesByColourType: Record<number, number> = { 0: 1, 2: 3, 3: 1, 4: 2, 6: 4 }
/** The colour type of images whose samples are places in a list of colours. */
const withPalette = 3
const maxPixels = 2 ** 26

/** Returns undefined for files that `decodePng` can't read: other formats, interlaced images and extreme sizes. */
export function pngSizeOf(png: Buffer): Electron.Size | undefined {
  const isPng = png.length >= headerEnd + checksumBytes && signature.equals(png.subarray(0, signature.length))
  if (!isPng) return undefined
  const { width, height, isInterlaced } = readHeader(png)
  return !isInterlaced && width * height > 0 && width * height <= maxPixels ? { width, height } : undefined
}

function readHeader(png: Buffer) {
  const header = png.subarray(headerStart, headerEnd)
  const [depth = 8, colourType = 0, _compression, _filter, interlacing] = header.subarray(8)
  return {
    width: header.readUInt32BE(0),
    height: header.readUInt32BE(4),
    depth,
    colourType,
    isInterlaced: interlacing !== 0
  }
}

/** Throws if the file is damaged. */
export function decodePng(png: Buffer): Pixels {
  const header = pngSizeOf(png) && readHeader(png)
  const samples = header && samplesByColourType[header.colourType]
  if (!samples) throw new Error("This is no PNG that can be read")
  const { width, height, depth, colourType } = header
  const rowBytes = filterBytes + Math.ceil((width * samples * depth) / 8)
  const rows = inflateSync(chunk(png, "IDAT"), { maxOutputLength: rowBytes * height })
  unfilter(rows, rowBytes, Math.ceil((samples * depth) / 8))

  const palette = chunk(png, "PLTE")
  const alphas = chunk(png, "tRNS")
  const data = new Uint8Array(width * height * 4)
  const max = 2 ** Math.min(depth, 8) - 1
  const isGrey = samples < 3
  // Without alpha, a pixel has one or three samples.
  const hasAlpha = samples % 2 === 0
  for (let y = 0; y < height; y++) {
    const rowStart = y * rowBytes + filterBytes
    const sample = (index: number) => {
      const bit = index * depth
      return (rows.readUInt8(rowStart + (bit >> 3)) >> Math.max(0, 8 - depth - (bit & 7))) & max
    }
    for (let x = 0, at = y * width * 4; x < width; x++, at += 4) {
      const pixel = x * samples
      const first = sample(pixel)
      for (let colour = 0; colour < 3; colour++) {
        if (colourType === withPalette) data[at + colour] = palette[first * 3 + colour] ?? 0
        else data[at + colour] = isGrey ? (first * 255) / max : sample(pixel + colour)
      }
      if (colourType === withPalette) data[at + 3] = alphas[first] ?? 255
      else data[at + 3] = hasAlpha ? sample(pixel + samples - 1) : 255
    }
  }
  return { width, height, data }
}

export function encodePng({ width, height, data }: Pixels): Buffer {
  const pixelRowBytes = width * 4
  const rowBytes = filterBytes + pixelRowBytes
  const rows = Buffer.alloc(rowBytes * height)
  for (let y = 0; y < height; y++)
    rows.set(data.subarray(y * pixelRowBytes, (y + 1) * pixelRowBytes), y * rowBytes + filterBytes)
  const depth = 8
  const colourType = 6
  const [compression, filter, interlacing] = [0, 0, 0]
  const format = Buffer.from([depth, colourType, compression, filter, interlacing])
  const header = Buffer.concat([uint32(width), uint32(height), format])
  const chunks = Object.entries({ IHDR: header, IDAT: deflateSync(rows), IEND: Buffer.alloc(0) }).flatMap(
    ([name, body]) => {
      const nameAndBody = Buffer.concat([Buffer.from(name), body])
      return [uint32(body.length), nameAndBody, uint32(crc32(nameAndBody))]
    }
  )
  return Buffer.concat([signature, ...chunks])
}

/** Returns the joined contents of all chunks with this name. */
function chunk(png: Buffer, name: string): Buffer {
  const bodies: Buffer[] = []
  for (let at = signature.length; at + chunkHeadBytes + checksumBytes <= png.length;) {
    const start = at + chunkHeadBytes
    const end = start + png.readUInt32BE(at)
    if (png.toString("latin1", at + 4, start) === name) bodies.push(png.subarray(start, end))
    at = end + checksumBytes
  }
  return Buffer.concat(bodies)
}

/** Replaces the differences in each row by the bytes themselves. */
function unfilter(rows: Buffer, rowBytes: number, pixelBytes: number) {
  for (let row = 0; row < rows.length; row += rowBytes) {
    const predict = predictors[rows.readUInt8(row)]
    if (!predict) throw new Error("Unknown PNG filter")
    const firstPixelEnd = row + filterBytes + pixelBytes
    for (let at = row + filterBytes; at < row + rowBytes; at++) {
      const left = at < firstPixelEnd ? 0 : (rows[at - pixelBytes] ?? 0)
      const corner = at < firstPixelEnd ? 0 : (rows[at - rowBytes - pixelBytes] ?? 0)
      rows[at] = (rows[at] ?? 0) + predict(left, rows[at - rowBytes] ?? 0, corner)
    }
  }
}

const predictors: ((left: number, up: number, corner: number) => number)[] = [
  () => 0,
  (left) => left,
  (_, up) => up,
  (left, up) => (left + up) >> 1,
  (left, up, corner) => {
    const toLeft = Math.abs(up - corner)
    const toUp = Math.abs(left - corner)
    const toCorner = Math.abs(left + up - 2 * corner)
    return toLeft <= toUp && toLeft <= toCorner ? left : toUp <= toCorner ? up : corner
  }
]

function uint32(value: number): Buffer {
  const bytes = Buffer.alloc(4)
  bytes.writeUInt32BE(value)
  return bytes
}
