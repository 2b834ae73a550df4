// Resizes and converts pictures. Providers refuse those that are too large, damaged or of an unsupported type, and then
// also every later request of the conversation.

import { createRequire } from "node:module"
import { fileURLToPath } from "node:url"
import { Context, Effect, Layer, Schema } from "effect"
import { ChildProcess } from "effect/process"
import { withoutAbsent } from "#common/json.ts"
import type { AttachmentConfig } from "#common/records/config/file.ts"
import type { FilePart } from "#common/records/message.ts"
import { Config } from "#server/config/config.ts"
import type { DecodedPicture, PictureLimits } from "#server/project/picture-codec.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { IMAGE_MIMES, sniffAttachmentMime } from "#server/runtime/file/media-type.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { AppProcess } from "#server/runtime/process/child-process.ts"

/** The picture couldn't be checked, and may be used unchanged. */
export class ResizerUnavailableError extends Schema.TaggedError<ResizerUnavailableError>()(
  "Image.ResizerUnavailableError",
  {}
) {}

export class ImageDecodeError extends Schema.TaggedError<ImageDecodeError>()("Image.DecodeError", {
  resource: Schema.String,
  /** The name of the format if there is no decoder for it. The picture itself may be fine. */
  format: Schema.optionalKey(Schema.String)
}) {
  override get message() {
    const advice = `. ${this.format} pictures are not supported: save it as JPEG or PNG and attach that, or attach a screenshot of it.`
    return `Image could not be decoded: ${this.resource}${this.format === undefined ? "" : advice}`
  }
}

/** The dimensions and the size are those of the original picture. */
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
    /** Returns the same record if models accept the picture or its `url` is no data URL, and else a converted copy. */
    readonly normalize: <P extends Picture>(
      picture: P
    ) => Effect.Effect<P, ResizerUnavailableError | ImageDecodeError | ImageSizeError>
  }
>()("@kestrune/Image") {
  static readonly layer = Layer.effect(Image, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: Image,
    layer: Image.layer,
    dependencies: [AppProcess.node, Config.node]
  })
}

const defaults = { auto_resize: true, max_width: 2000, max_height: 2000, max_base64_bytes: 5 * 1024 * 1024 }

function* make() {
  const config = yield* Config
  return Image.of(yield* makeNormalizer(Effect.map(config.get(), ({ attachment }) => attachment?.image)))
}

type ImageSettings = NonNullable<(typeof AttachmentConfig.Type)["image"]>

export const makeNormalizer = Effect.fnUntraced(function* (settings: Effect.Effect<ImageSettings | undefined>) {
  const { run } = yield* AppProcess

  const decode = Effect.fnUntraced(
    function* (node: string, input: Uint8Array, limits: PictureLimits) {
      const command = ChildProcess.make(node, [codecPath, JSON.stringify(limits)], {
        extendEnv: true,
        // A preloaded library could be the GLib version that crashes the codec.
        env: { LD_PRELOAD: undefined, ELECTRON_RUN_AS_NODE: "1" }
      })
      const { stdout, stderr, exitCode } = yield* run(command, { stdin: input, maxErrorBytes: 2000 })
      if (exitCode !== 0) return yield* Effect.fail(new Error(`exit ${exitCode}: ${stderr}`))
      return JSON.parse(stdout.toString()) as DecodedPicture
    },
    Effect.catch((error) => {
      const warning = Effect.logWarning("a picture has ended its decoder", { error: errorMessage(error) })
      return Effect.as(warning, { type: "undecodable" } as const)
    })
  )

  const normalize = Effect.fn("Image.normalize")(function* <P extends Picture>(picture: P) {
    const [head] = /^data:[^,]*;base64,/i.exec(picture.url) ?? []
    if (head === undefined) return picture
    const limits = { ...defaults, ...(yield* settings) }
    const { max_width: maxWidth, max_height: maxHeight, max_base64_bytes: maxBytes } = limits
    const resource = picture.filename ?? picture.mime
    const input = Buffer.from(picture.url.slice(head.length), "base64")
    // The declared type comes from the file extension, and many ".png" files from the web or a chat are JPEGs.
    const mime = sniffAttachmentMime(input, "")
    const isFormatKnown = IMAGE_MIMES.includes(mime)
    const canShrink = limits.auto_resize

    const node = yield* Effect.catch(Effect.try({ try: findCodecNode, catch: String }), failUnavailable)
    const decoded = yield* decode(node, input, { maxWidth, maxHeight, maxBytes, canShrink, isFormatKnown })
    switch (decoded.type) {
      case "fits": {
        const url = `data:${mime};base64,${picture.url.slice(head.length)}`
        return picture.mime === mime && picture.url === url ? picture : { ...picture, mime, url }
      }
      case "converted":
        return { ...picture, mime: decoded.mime, url: `data:${decoded.mime};base64,${decoded.base64}` }
      case "too-large": {
        const { width, height } = decoded
        const bytes = picture.url.length - head.length
        return yield* new ImageSizeError({ resource, width, height, bytes, maxWidth, maxHeight, maxBytes })
      }
      case "undecodable":
        return yield* new ImageDecodeError({ resource, ...withoutAbsent({ format: unsupportedFormats[mime] }) })
      case "no-codec":
        return yield* failUnavailable(decoded.error)
    }
  })

  return { normalize }
})

/** Formats of phones and older programs that the codec can't read. */
const unsupportedFormats: Readonly<Record<string, string>> = { "image/heic": "HEIC", "image/bmp": "BMP" }

const failUnavailable = (error: unknown) =>
  Effect.andThen(
    Effect.logWarning("pictures cannot be resized", { error: errorMessage(error) }),
    Effect.fail(new ResizerUnavailableError())
  )

/** The build places the codec's bundle beside the server's. */
const codecFile = import.meta.url.endsWith(".ts") ? "./picture-codec.ts" : "./picture-codec.mjs"
const codecPath = fileURLToPath(new URL(codecFile, import.meta.url))

/**
 * On Linux, Electron links the system's GLib even if it runs as Node, and that crashes the codec. So a separate Node is
 * used there.
 */
const findCodecNode = () =>
  process.versions["electron"] && process.platform === "linux"
    ? createRequire(import.meta.url).resolve("node/bin/node")
    : process.execPath
