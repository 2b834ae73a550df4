// A program that reads a picture from stdin, and writes whether it fits the limits, or a converted copy. It runs in its
// own process because the decoder's GLib conflicts with Electron's, and because a malicious or huge picture may crash
// it.

import { argv, stdin, stdout } from "node:process"
import { buffer } from "node:stream/consumers"
import type sharp from "sharp"
import type { Sharp } from "sharp"

export interface PictureLimits {
  readonly maxWidth: number
  readonly maxHeight: number
  /** The size of the picture in base64. */
  readonly maxBytes: number
  readonly canShrink: boolean
  /** Pictures in any other format, such as TIFF or SVG, are converted. */
  readonly isFormatKnown: boolean
}

export type DecodedPicture =
  | { readonly type: "fits" }
  | { readonly type: "converted"; readonly mime: string; readonly base64: string }
  | { readonly type: "too-large"; readonly width: number; readonly height: number }
  | { readonly type: "undecodable" }
  | { readonly type: "no-codec"; readonly error: string }

type Codec = typeof sharp

const encoders = [
  { mime: "image/png", encode: (pixels: Sharp) => pixels.png() },
  ...[80, 85, 70, 55, 40].map((quality) => ({
    mime: "image/jpeg",
    // JPEG has no transparency, and a black background would hide the black lines of a plot.
    encode: (pixels: Sharp) => pixels.flatten({ background: "white" }).jpeg({ quality })
  }))
]

const [codec, input] = await Promise.all([import("sharp").then(({ default: sharp }) => sharp, String), buffer(stdin)])
stdout.write(JSON.stringify(await decode(codec, input, JSON.parse(argv[2]!))))

async function decode(codec: Codec | string, input: Buffer, limits: PictureLimits): Promise<DecodedPicture> {
  if (typeof codec === "string") return { type: "no-codec", error: codec }
  return fitToLimits(codec, input, limits).catch(() => ({ type: "undecodable" }))
}

async function fitToLimits(sharp: Codec, input: Buffer, limits: PictureLimits): Promise<DecodedPicture> {
  const { maxWidth, maxHeight, maxBytes, canShrink, isFormatKnown } = limits
  // Small defects, as cameras write them, are ignored. The orientation of a photo is stored in its metadata.
  const open = () => sharp(input, { failOn: "error", autoOrient: true })
  const { width, height } = (await open().metadata()).autoOrient
  const fits = width <= maxWidth && height <= maxHeight && Math.ceil(input.length / 3) * 4 <= maxBytes
  if (fits && isFormatKnown) {
    // Only decoding shows whether a picture is truncated.
    await open().raw().toBuffer()
    return { type: "fits" }
  }

  const scale = Math.min(1, maxWidth / width, maxHeight / height)
  const sizes = candidateSizes(width * scale, height * scale)
  for (const size of canShrink ? sizes : fits ? [{ width, height }] : []) {
    const resized = open().resize({ ...size, fit: "fill", kernel: "lanczos3" })
    const { data, info } = await resized.raw().toBuffer({ resolveWithObject: true })
    for (const { mime, encode } of encoders) {
      const encoded = await encode(sharp(data, { raw: { ...size, channels: info.channels } })).toBuffer()
      const base64 = encoded.toString("base64")
      if (base64.length <= maxBytes) return { type: "converted", mime, base64 }
    }
  }
  return { type: "too-large", width, height }
}

/** Returns sizes to try, each a quarter smaller than the one before. */
function candidateSizes(firstWidth: number, firstHeight: number) {
  let size = { width: Math.max(1, Math.round(firstWidth)), height: Math.max(1, Math.round(firstHeight)) }
  const sizes = [size]
  while (sizes.length < 32 && size.width * size.height > 1) {
    size = { width: Math.max(1, Math.floor(size.width * 0.75)), height: Math.max(1, Math.floor(size.height * 0.75)) }
    sizes.push(size)
  }
  return sizes
}
