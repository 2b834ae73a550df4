// The plugins that fill a location's catalogue, and the services that they can change.

import { Effect, Layer } from "effect"
import { ConfigV2 } from "#server/config/location/config.ts"
import { Npm } from "#server/config/npm/npm.ts"
import { CatalogPlugins } from "#server/config/v2/plugin/provider-host.ts"
import { Catalox } from "#server/provider/catalox/catalox.ts"
import { AISDK } from "#server/provider/v2/aisdk.ts"
import { CatalogV2 } from "#server/provider/v2/catalog.ts"
import { Integration } from "#server/provider/v2/integration.ts"
import { configurationPlugin } from "#server/provider/v2/plugin/configuration.ts"
import { feedPlugin } from "#server/provider/v2/plugin/feed.ts"
import { compatiblePlugin, packagePlugin } from "#server/provider/v2/plugin/packages.ts"
import { variantPlugin } from "#server/provider/v2/plugin/variants.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

/** Provides `CatalogPlugins`, which is declared in a lower layer. */
export const catalogPlugins = LayerNode.makeLocationNode({
  service: CatalogPlugins,
  layer: Layer.effect(CatalogPlugins, Effect.gen(make)),
  dependencies: [AISDK.node, CatalogV2.node, Catalox.node, ConfigV2.node, EventV2.node, Integration.node, Npm.node]
})

/**
 * This is a function declaration because `catalogPlugins` above already uses it while the module
 * loads, when a `const` at this point would not be initialised yet. It runs once for each build of
 * the layer. The seven services that it yields are the seven nodes in `dependencies`, so the two
 * lists have to change together.
 */
function* make() {
  // Yielded once and kept, because both `packagePlugin` and `configurationPlugin` take it.
  const config = yield* ConfigV2
  // Only the `hook` of the service is handed on, and the plugins' host receives it under the name
  // `aisdk`.
  const { hook: aisdk } = yield* AISDK
  return CatalogPlugins.of({
    catalog: yield* CatalogV2,
    integration: yield* Integration,
    aisdk,
    plugins: [
      feedPlugin(yield* Catalox, yield* EventV2),
      compatiblePlugin,
      packagePlugin(yield* Npm, config),
      configurationPlugin(config),
      variantPlugin
    ]
  })
}
