// What a location's plugins get of the catalogue, and the plugins that fill it.

import { Effect } from "effect"
import { Npm } from "#server/config/npm/npm.ts"
import { draftOf } from "#server/config/plugin/draft.ts"
import { ConfigV2 } from "#server/config/v2/config.ts"
import { type ProviderHost, type ProviderPlugin, type ToolkitHook } from "#server/config/v2/plugin/provider-host.ts"
import { Catalox } from "#server/provider/catalox/catalox.ts"
import { AISDK } from "#server/provider/v2/aisdk.ts"
import { CatalogV2 } from "#server/provider/v2/catalog.ts"
import { Integration } from "#server/provider/v2/integration.ts"
import { configurationPlugin } from "#server/provider/v2/plugin/configuration.ts"
import { feedPlugin } from "#server/provider/v2/plugin/feed.ts"
import { compatiblePlugin, packagePlugin } from "#server/provider/v2/plugin/packages.ts"
import { variantPlugin } from "#server/provider/v2/plugin/variants.ts"
import { EventV2 } from "#server/runtime/event/event.ts"

function* make() {
  const { hook } = yield* AISDK
  const { transform, reload } = yield* CatalogV2
  const integration = yield* Integration
  const config = yield* ConfigV2

  const host: ProviderHost = {
    catalog: { transform, reload },
    integration,
    aisdk: {
      sdk: (change) => hook.sdk(onCopy("sdk", change)),
      language: (change) => hook.language(onCopy("language", change))
    }
  }
}
