import { Context, Effect, Layer } from "effect"
import { ConfigV2, latest } from "#server/config/v2/config.ts"
import { type Image, normalizer } from "#server/project/image.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

/** Makes pictures fit for models, within the limits that a location's configuration sets. */
export class ImageV2 extends Context.Service<ImageV2, Image["Service"]>()("@kestrune/v2/Image") {
  static readonly layer = Layer.effect(ImageV2, Effect.gen(make))
  static readonly node = LayerNode.makeLocationNode({
    service: ImageV2,
    layer: ImageV2.layer,
    dependencies: [ConfigV2.node]
  })
}

function* make() {
  const config = yield* ConfigV2
  return ImageV2.of(yield* normalizer(Effect.map(config.entries(), (entries) => latest(entries, "attachments")?.image)))
}
