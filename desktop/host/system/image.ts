import { existsSync, readFileSync } from "node:fs"
import type { Like } from "#desktop/host/electron-like.ts"
import { logFailure } from "#desktop/host/failure.ts"
import { decodePng, encodePng, type Pixels, pngSizeOf } from "#desktop/host/system/png.ts"

/** Only reads PNG. Other formats result in an empty image, as unknown formats do in Electron. */
export const nativeImage = {
  createEmpty: () => new NativeImage(Buffer.alloc(0)),
  createFromBuffer: (bytes: Uint8Array) => new NativeImage(Buffer.from(bytes)),
  createFromPath: (path: string) => new NativeImage(existsSync(path) ? readFileSync(path) : Buffer.alloc(0)),
  createFromDataURL: (url: string) => new NativeImage(Buffer.from(url.slice(url.indexOf(",") + 1), "base64"))
}

class NativeImage implements Like<Electron.NativeImage, "resize" | "crop"> {
  readonly #png: Buffer

  constructor(bytes: Buffer) {
    this.#png = pngSizeOf(bytes) ? bytes : Buffer.alloc(0)
  }

  isEmpty = () => this.#png.length === 0
  getSize = () => pngSizeOf(this.#png) ?? { width: 0, height: 0 }
  toPNG = () => this.#png
  toDataURL = () => `data:image/png;base64,${this.#png.toString("base64")}`

  resize({ width, height }: Electron.ResizeOptions): NativeImage {
    const currentSize = this.getSize()
    const factor = width ? width / currentSize.width : height ? height / currentSize.height : 1
    const size = {
      width: width ?? Math.round(currentSize.width * factor),
      height: height ?? Math.round(currentSize.height * factor)
    }
    return this.#redraw({ x: 0, y: 0, ...currentSize }, size)
  }

  crop({ x, y, width, height }: Electron.Rectangle): NativeImage {
    const currentSize = this.getSize()
    const size = { width: Math.min(width, currentSize.width - x), height: Math.min(height, currentSize.height - y) }
    return this.#redraw({ x, y, ...size }, size)
  }

  #redraw(area: Electron.Rectangle, size: Electron.Size): NativeImage {
    try {
      if (!this.isEmpty() && size.width > 0 && size.height > 0)
        return new NativeImage(encodePng(scale(decodePng(this.#png), area, size)))
    } catch (error) {
      logFailure("read a picture")(error)
    }
    return nativeImage.createEmpty()
  }
}

/**
 * Each new pixel is the average of the pixels that it covers, weighted by their alpha, so that transparent ones don't
 * affect the colour.
 */
function scale(source: Pixels, area: Electron.Rectangle, { width, height }: Electron.Size): Pixels {
  const data = new Uint8Array(width * height * 4)
  const span = (index: number, from: number, ratio: number) => {
    const start = from + Math.floor(index * ratio)
    return { start, end: Math.max(start + 1, from + Math.floor((index + 1) * ratio)) }
  }
  for (let y = 0; y < height; y++) {
    const rows = span(y, area.y, area.height / height)
    for (let x = 0; x < width; x++) {
      const columns = span(x, area.x, area.width / width)
      let [red, green, blue, alpha] = [0, 0, 0, 0]
      for (let row = rows.start; row < rows.end; row++) {
        for (let column = columns.start; column < columns.end; column++) {
          const at = (row * source.width + column) * 4
          const weight = source.data[at + 3] ?? 0
          red += (source.data[at] ?? 0) * weight
          green += (source.data[at + 1] ?? 0) * weight
          blue += (source.data[at + 2] ?? 0) * weight
          alpha += weight
        }
      }
      const covered = (rows.end - rows.start) * (columns.end - columns.start)
      data.set([red / alpha, green / alpha, blue / alpha, alpha / covered].map(Math.round), (y * width + x) * 4)
    }
  }
  return { width, height, data }
}
