// Decodes and encodes PNG files. Electron's image functions are synchronous, which neither the browser nor sharp
// supports.

import { crc32, deflateSync, inflateSync } from "node:zlib"

/** Four bytes per pixel: red, green, blue and alpha. */
export type Pixels = { width: number; height: number; data: Uint8Array }

const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
const samplesByColourType: Record<number, number> = { 0: 1, 2: 3, 3: 1, 4: 2, 6: 4 }
const maxPixels = 2 ** 26

/** Returns undefined for files that `decodePng` can't read: other formats, interlaced images and extreme sizes. */
export function pngSizeOf(png: Buffer): Electron.Size | undefined {
  if (png.length < 33 || !signature.equals(png.subarray(0, 8)) || png[28] !== 0) return undefined
  const width = png.readUInt32BE(16)
  const height = png.readUInt32BE(20)
  return width * height > 0 && width * height <= maxPixels ? { width, height } : undefined
}

/** Throws if the file is damaged. */
export function decodePng(png: Buffer): Pixels {
  const [depth = 8, colourType = 0] = png.subarray(24, 26)
  const samples = samplesByColourType[colourType]
  const size = pngSizeOf(png)
  if (!size || !samples) throw new Error("This is no PNG that can be read")
  const { width, height } = size
  const stride = Math.ceil((width * samples * depth) / 8)
  const rows = inflateSync(chunk(png, "IDAT"), { maxOutputLength: (stride + 1) * height })
  unfilter(rows, stride, Math.ceil((samples * depth) / 8))

  const palette = chunk(png, "PLTE")
  const alphas = chunk(png, "tRNS")
  const data = new Uint8Array(width * height * 4)
  const max = 2 ** Math.min(depth, 8) - 1
  for (let y = 0; y < height; y++) {
    const sample = (index: number) => {
      const bit = index * depth
      return (rows.readUInt8(y * (stride + 1) + 1 + (bit >> 3)) >> Math.max(0, 8 - depth - (bit & 7))) & max
    }
    for (let x = 0, at = y * width * 4; x < width; x++, at += 4) {
      const first = sample(x * samples)
      for (let colour = 0; colour < 3; colour++) {
        if (colourType === 3) data[at + colour] = palette[first * 3 + colour] ?? 0
        else data[at + colour] = samples < 3 ? (first * 255) / max : sample(x * samples + colour)
      }
      data[at + 3] = colourType === 3 ? (alphas[first] ?? 255) : samples % 2 === 0 ? sample((x + 1) * samples - 1) : 255
    }
  }
  return { width, height, data }
}

export function encodePng({ width, height, data }: Pixels): Buffer {
  const stride = width * 4
  const rows = Buffer.alloc((stride + 1) * height)
  for (let y = 0; y < height; y++) rows.set(data.subarray(y * stride, (y + 1) * stride), y * (stride + 1) + 1)
  const header = Buffer.concat([uint32(width), uint32(height), Buffer.from([8, 6, 0, 0, 0])])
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
  for (let at = 8; at + 12 <= png.length; at += png.readUInt32BE(at) + 12)
    if (png.toString("latin1", at + 4, at + 8) === name)
      bodies.push(png.subarray(at + 8, at + 8 + png.readUInt32BE(at)))
  return Buffer.concat(bodies)
}

/**
 * Reverses the PNG filters. Each row begins with the number of its predictor, and contains the differences from the
 * predicted bytes.
 */
function unfilter(rows: Buffer, stride: number, pixelBytes: number) {
  for (let start = 1; start < rows.length; start += stride + 1) {
    const predict = predictors[rows.readUInt8(start - 1)]
    if (!predict) throw new Error("Unknown PNG filter")
    for (let x = 0, at = start; x < stride; x++, at++) {
      const left = x < pixelBytes ? 0 : (rows[at - pixelBytes] ?? 0)
      const corner = x < pixelBytes ? 0 : (rows[at - stride - 1 - pixelBytes] ?? 0)
      rows[at] = (rows[at] ?? 0) + predict(left, rows[at - stride - 1] ?? 0, corner)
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
