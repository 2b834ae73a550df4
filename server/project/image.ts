import { Context, Effect, Layer, Schema } from "effect"
import { type FilePart } from "#common/message.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class ResizerUnavailableError extends Schema.TaggedError<ResizerUnavailableError>()(
  "ResizerUnavailableError",
  {}
) {}

/** Brings attached images to a size that models take. There is no resizer yet. */
export class Image extends Context.Service<
  Image,
  { readonly normalize: (part: FilePart) => Effect.Effect<FilePart, ResizerUnavailableError> }
>()("@kestrune/Image") {
  static readonly layer = Layer.succeed(Image, { normalize: () => new ResizerUnavailableError() })
  static readonly node = LayerNode.make({ service: Image, layer: Image.layer })
}
