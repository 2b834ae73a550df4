// The providers and models of a location. Plugins fill it; it tells what can be used, and what is taken by default.

import { Clock, Context, Effect, Layer } from "effect"
import { Event } from "#common/event.ts"
import type { IntegrationInfo, ModelV2, ProviderV2 } from "#common/v2/provider.ts"
import type { CatalogDraft } from "#server/config/v2/plugin/provider-host.ts"
import { Policy } from "#server/config/v2/policy.ts"
import { type CatalogValue, catalogDraft, emptyCatalog } from "#server/provider/v2/catalog/draft.ts"
import { hasOwnKey } from "#server/provider/v2/catalog/key.ts"
import { projected } from "#server/provider/v2/catalog/projection.ts"
import { smallModel } from "#server/provider/v2/catalog/small-model.ts"
import { Integration } from "#server/provider/v2/integration.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { type Registry, State } from "#server/runtime/registry/state.ts"

/** Lists of models begin with the newest. */
export class CatalogV2 extends Context.Service<
  CatalogV2,
  Registry<CatalogDraft> & {
    readonly provider: {
      readonly get: (providerID: string) => Effect.Effect<ProviderV2 | undefined>
      readonly all: () => Effect.Effect<readonly ProviderV2[]>
      /** Those that can be called with the credentials at hand. */
      readonly available: () => Effect.Effect<readonly ProviderV2[]>
    }
    readonly model: {
      readonly get: (providerID: string, modelID: string) => Effect.Effect<ModelV2 | undefined>
      readonly all: () => Effect.Effect<readonly ModelV2[]>
      readonly available: () => Effect.Effect<readonly ModelV2[]>
      /** The configured one, if it can be used; else the newest. */
      readonly default: () => Effect.Effect<ModelV2 | undefined>
      /** A quick and cheap one for side work. */
      readonly small: (providerID: string) => Effect.Effect<ModelV2 | undefined>
    }
  }
>()("@kestrune/v2/Catalog") {
  static readonly layer = Layer.effect(CatalogV2, Effect.gen(make))
  static readonly node = LayerNode.makeLocationNode({
    service: CatalogV2,
    layer: CatalogV2.layer,
    dependencies: [EventV2.node, Integration.node, Location.node, Policy.node]
  })
}

function* make() {
  const events = yield* EventV2
  const integrations = yield* Integration
  const location = yield* Location
  const policy = yield* Policy

  const { get, transform, reload } = State.create({
    initial: emptyCatalog,
    draft: catalogDraft,
    finalize: Effect.fnUntraced(function* ({ provider }) {
      if (!policy.hasStatements()) return
      for (const {
        provider: { id }
      } of provider.list()) {
        if ((yield* policy.evaluate("provider.use", id, "allow")) === "deny") provider.remove(id)
      }
    }),
    announce: events.publish(Event.CatalogUpdated, {}, { location })
  })

  const availableEntries = Effect.gen(function* () {
    const known = new Map((yield* integrations.list()).map((integration) => [integration.id, integration]))
    return [...get().providers.values()].filter(({ provider }) => isAvailable(provider, known))
  })

  const availableModels = Effect.map(availableEntries, (entries) =>
    newestFirst(entries).filter(({ enabled }) => enabled)
  )

  return CatalogV2.of({
    transform,
    reload,
    provider: {
      get: Effect.fn("CatalogV2.provider.get")((id) => Effect.sync(() => get().providers.get(id)?.provider)),
      all: Effect.fn("CatalogV2.provider.all")(() =>
        Effect.sync(() => [...get().providers.values()].map(({ provider }) => provider))
      ),
      available: Effect.fn("CatalogV2.provider.available")(() =>
        Effect.map(availableEntries, (entries) => entries.map(({ provider }) => provider))
      )
    },
    model: {
      get: Effect.fn("CatalogV2.model.get")((providerID, modelID) =>
        Effect.sync(() => {
          const entry = get().providers.get(providerID)
          const model = entry?.models.get(modelID)
          return entry && model && projected(entry.provider, model)
        })
      ),
      all: Effect.fn("CatalogV2.model.all")(() => Effect.sync(() => newestFirst(get().providers.values()))),
      available: Effect.fn("CatalogV2.model.available")(() => availableModels),
      default: Effect.fn("CatalogV2.model.default")(function* () {
        const { providerID, modelID } = get().default ?? {}
        const models = yield* availableModels
        return models.find((model) => model.providerID === providerID && model.id === modelID) ?? models[0]
      }),
      small: Effect.fn("CatalogV2.model.small")(function* (providerID) {
        const entry = get().providers.get(providerID)
        const model = entry && smallModel(providerID, entry.models.values(), yield* Clock.currentTimeMillis)
        return entry && model && projected(entry.provider, model)
      })
    }
  })
}

type Entry = CatalogValue["providers"] extends Map<string, infer Value> ? Value : never

const newestFirst = (entries: Iterable<Entry>) =>
  [...entries]
    .flatMap(({ provider, models }) => [...models.values()].map((model) => projected(provider, model)))
    .toSorted((one, other) => other.time.released - one.time.released)

function isAvailable(provider: ProviderV2, integrations: ReadonlyMap<string, IntegrationInfo>) {
  const { id, integrationID, disabled } = provider
  if (disabled === true) return false
  if (hasOwnKey(provider)) return true
  const integration = integrations.get(integrationID ?? id)
  // One that nobody has to sign in to, such as a server on the own computer.
  if (integration === undefined) return integrationID === undefined
  return integration.connections.length > 0
}
