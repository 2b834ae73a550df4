import { Context, Effect, Layer } from "effect"
import { ConfigV2, settingsOf } from "#server/config/location/config.ts"
import { type Image, makeNormalizer } from "#server/project/image.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { AppProcess } from "#server/runtime/process/child-process.ts"

/** Converts pictures to what models accept, within the limits of the location's configuration. */
export class ImageV2 extends Context.Service<ImageV2, Image["Service"]>()("@kestrune/v2/Image") {
  static readonly layer = Layer.effect(ImageV2, Effect.gen(make))
  static readonly node = LayerNode.makeLocationNode({
    service: ImageV2,
    layer: ImageV2.layer,
    dependencies: [AppProcess.node, ConfigV2.node]
  })
}

function* make() {
  const config = yield* ConfigV2
  const settings = Effect.map(config.entries(), (entries) =>
    // Settings are merged: the project may set one limit and the user another.
    Object.assign({}, ...settingsOf(entries).flatMap(({ attachments }) => attachments?.image ?? []))
  )
  return ImageV2.of(yield* makeNormalizer(settings))
}
