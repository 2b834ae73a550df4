// A provider refuses a picture that is too large, damaged or of the wrong type, and with it every later turn.

import { Context, Effect, Layer, Schema } from "effect"
import type sharp from "sharp"
import { type AttachmentConfig } from "#common/config/file.ts"
import { withoutAbsent } from "#common/json.ts"
import { type FilePart } from "#common/message.ts"
import { Config } from "#server/config/config.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { IMAGE_MIMES, sniffAttachmentMime } from "#server/runtime/file/media-type.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

/** The picture may be used as it is. */
export class ResizerUnavailableError extends Schema.TaggedError<ResizerUnavailableError>()(
  "Image.ResizerUnavailableError",
  {}
) {}

export class ImageDecodeError extends Schema.TaggedError<ImageDecodeError>()("Image.DecodeError", {
  resource: Schema.String,
  /** The name of its format, when the picture may be sound but there is no decoder for it. */
  format: Schema.optionalKey(Schema.String)
}) {
  override get message() {
    const advice = `. ${this.format} pictures are not supported: save it as JPEG or PNG and attach that, or attach a screenshot of it.`
    return `Image could not be decoded: ${this.resource}${this.format === undefined ? "" : advice}`
  }
}

/** The measures are those of the picture as it came in. */
export class ImageSizeError extends Schema.TaggedError<ImageSizeError>()("Image.SizeError", {
  resource: Schema.String,
  width: Schema.Int,
  height: Schema.Int,
  bytes: Schema.Int,
  maxWidth: Schema.Int,
  maxHeight: Schema.Int,
  maxBytes: Schema.Int
}) {
  override get message() {
    const limits = `${this.maxWidth}x${this.maxHeight}/${this.maxBytes} bytes`
    return `Image ${this.resource} is ${this.width}x${this.height} with base64 size ${this.bytes}, exceeding configured limits ${limits}`
  }
}

/** A file part of a prompt, or an attachment of a tool's result. */
type Picture = Pick<FilePart, "mime" | "url" | "filename">

export class Image extends Context.Service<
  Image,
  {
    /** The same record when models take it as it is, or its `url` is no data address; else a copy that they take. */
    readonly normalize: <P extends Picture>(
      picture: P
    ) => Effect.Effect<P, ResizerUnavailableError | ImageDecodeError | ImageSizeError>
  }
>()("@kestrune/Image") {
  static readonly layer = Layer.effect(Image, Effect.gen(make))
  static readonly node = LayerNode.make({ service: Image, layer: Image.layer, dependencies: [Config.node] })
}

const defaults = { auto_resize: true, max_width: 2000, max_height: 2000, max_base64_bytes: 5 * 1024 * 1024 }

function* make() {
  const config = yield* Config
  return Image.of(yield* normalizer(Effect.map(config.get(), ({ attachment }) => attachment?.image)))
}

type ImageSettings = NonNullable<(typeof AttachmentConfig.Type)["image"]>

export const normalizer = Effect.fnUntraced(function* (settings: Effect.Effect<ImageSettings | undefined>) {
  const codec = yield* Effect.cached(Effect.uninterruptible(loadCodec))

  const normalize = Effect.fn("Image.normalize")(function* <P extends Picture>(picture: P) {
    const [head] = /^data:[^,]*;base64,/i.exec(picture.url) ?? []
    if (head === undefined) return picture
    const limits = { ...defaults, ...(yield* settings) }
    const { max_width: maxWidth, max_height: maxHeight, max_base64_bytes: maxBytes } = limits
    const resource = picture.filename ?? picture.mime
    const input = Buffer.from(picture.url.slice(head.length), "base64")
    // The given type comes from the file's name, and many a ".png" from the web or a chat is a JPEG.
    const mime = sniffAttachmentMime(input, "")
    const format = unsupportedFormats[mime]
    const undecodable = () => new ImageDecodeError({ resource, ...withoutAbsent({ format }) })
    const decoding = <A>(work: () => Promise<A>) => Effect.tryPromise({ try: work, catch: undecodable })

    const sharp = yield* codec
    // Cameras write small flaws that every viewer passes over, and keep the way a photo is held in a tag.
    const open = () => sharp(input, { failOn: "error", autoOrient: true })
    const { autoOrient } = yield* decoding(() => open().metadata())
    const { width, height } = autoOrient
    const bytes = picture.url.length - head.length
    const fits = width <= maxWidth && height <= maxHeight && bytes <= maxBytes
    // Any other, such as the TIFF or SVG of a figure, is converted.
    if (fits && IMAGE_MIMES.includes(mime)) {
      // The header says nothing of a picture that breaks off.
      yield* decoding(() => open().raw().toBuffer())
      const url = `data:${mime};base64,${picture.url.slice(head.length)}`
      return picture.mime === mime && picture.url === url ? picture : { ...picture, mime, url }
    }

    const scale = Math.min(1, maxWidth / width, maxHeight / height)
    const sizes = candidateSizes(width * scale, height * scale)
    for (const size of limits.auto_resize ? sizes : fits ? [{ width, height }] : []) {
      const resized = () => open().resize({ ...size, fit: "fill", kernel: "lanczos3" })
      const { data, info } = yield* decoding(() => resized().raw().toBuffer({ resolveWithObject: true }))
      for (const { mime, encode } of encoders) {
        const encoded = yield* decoding(() =>
          encode(sharp(data, { raw: { ...size, channels: info.channels } })).toBuffer()
        )
        const text = encoded.toString("base64")
        if (text.length <= maxBytes) return { ...picture, mime, url: `data:${mime};base64,${text}` }
      }
    }
    return yield* new ImageSizeError({ resource, width, height, bytes, maxWidth, maxHeight, maxBytes })
  })

  return { normalize }
})

const loadCodec = Effect.tryPromise(async () => {
  const { default: sharp } = await import("sharp")
  // It would keep the last pictures decoded in memory.
  sharp.cache(false)
  return sharp
}).pipe(
  Effect.tapError(({ cause }) => Effect.logWarning("pictures cannot be resized", { error: errorMessage(cause) })),
  Effect.mapError(() => new ResizerUnavailableError())
)

/** What phones and older programs write, and the codec can't read. */
const unsupportedFormats: Readonly<Record<string, string>> = { "image/heic": "HEIC", "image/bmp": "BMP" }

/** Each a quarter smaller than the one before. */
const candidateSizes = (firstWidth: number, firstHeight: number) => {
  let size = { width: Math.max(1, Math.round(firstWidth)), height: Math.max(1, Math.round(firstHeight)) }
  const sizes = [size]
  while (sizes.length < 32 && size.width * size.height > 1) {
    size = { width: Math.max(1, Math.floor(size.width * 0.75)), height: Math.max(1, Math.floor(size.height * 0.75)) }
    sizes.push(size)
  }
  return sizes
}

type Pipeline = ReturnType<typeof sharp>

const encoders = [
  { mime: "image/png", encode: (pixels: Pipeline) => pixels.png() },
  ...[80, 85, 70, 55, 40].map((quality) => ({
    mime: "image/jpeg",
    // JPEG knows no transparency: on black, the black lines of a plot would be gone.
    encode: (pixels: Pipeline) => pixels.flatten({ background: "white" }).jpeg({ quality })
  }))
]
