// The providers and models of a location. Plugins add them; this service determines which are available, and the
// defaults.

import { Clock, Context, Effect, Layer, Record } from "effect"
import { Event } from "#common/records/event.ts"
import type { ModelRef } from "#common/records/message.ts"
import { emptyModel, emptyProvider, type IntegrationInfo, ModelV2, ProviderV2 } from "#common/records/v2/provider.ts"
import { Policy } from "#server/config/location/policy.ts"
import type { CatalogDraft } from "#server/config/v2/plugin/provider-host.ts"
import { hasOwnKey } from "#server/provider/v2/configured-key.ts"
import { Integration } from "#server/provider/v2/integration.ts"
import { smallModel } from "#server/provider/v2/small-model.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { assertValid, type Editable, recordDraft } from "#server/runtime/registry/records.ts"
import { type Registry, State } from "#server/runtime/registry/state.ts"

/** Lists of models are sorted by release date, newest first. */
export class CatalogV2 extends Context.Service<
  CatalogV2,
  Registry<CatalogDraft> & {
    readonly provider: {
      readonly get: (providerID: string) => Effect.Effect<ProviderV2 | undefined>
      readonly all: () => Effect.Effect<readonly ProviderV2[]>
      /** Only providers that can be called with the existing credentials. */
      readonly available: () => Effect.Effect<readonly ProviderV2[]>
    }
    readonly model: {
      /**
       * The model comes back with its provider's settings merged in, whether or not it is enabled
       * or its provider available.
       */
      readonly get: (providerID: string, modelID: string) => Effect.Effect<ModelV2 | undefined>
      readonly all: () => Effect.Effect<readonly ModelV2[]>
      readonly available: () => Effect.Effect<readonly ModelV2[]>
      /** The configured model if it is available, otherwise the newest one. */
      readonly default: () => Effect.Effect<ModelV2 | undefined>
      /** A fast and cheap model for side tasks. */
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
      // The list is a copied array, so removing entries during the loop doesn't disturb it. A
      // removed provider takes its models along, as they live in its entry.
      for (const {
        provider: { id }
      } of provider.list()) {
        if ((yield* policy.evaluate("provider.use", id, "allow")) === "deny") provider.remove(id)
      }
    }),
    announce: events.publish(Event.CatalogUpdated, {}, { location })
  })

  // This is an effect, not a result, so each run lists the integrations and reads the state again.
  const availableEntries = Effect.gen(function* () {
    const integrationsByID = new Map((yield* integrations.list()).map((integration) => [integration.id, integration]))
    return [...get().providers.values()].filter(({ provider }) => isAvailable(provider, integrationsByID))
  })

  // Filtering keeps the order, so the first model is the newest enabled one, which the default
  // model relies on.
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
          return entry && model && withProviderDefaults(entry.provider, model)
        })
      ),
      all: Effect.fn("CatalogV2.model.all")(() => Effect.sync(() => newestFirst(get().providers.values()))),
      available: Effect.fn("CatalogV2.model.available")(() => availableModels),
      default: Effect.fn("CatalogV2.model.default")(function* () {
        // Without a configured default both IDs are undefined and match no model, so the first one
        // is taken. The same happens if the configured model is disabled or its provider
        // unavailable. An empty list gives undefined.
        const { providerID, modelID } = get().default ?? {}
        const models = yield* availableModels
        return models.find((model) => model.providerID === providerID && model.id === modelID) ?? models[0]
      }),
      small: Effect.fn("CatalogV2.model.small")(function* (providerID) {
        const entry = get().providers.get(providerID)
        // The choice is made among the models as stored; provider defaults are added only to the
        // chosen one. This method doesn't check whether the provider is available.
        const model = entry && smallModel(providerID, entry.models.values(), yield* Clock.currentTimeMillis)
        return entry && model && withProviderDefaults(entry.provider, model)
      })
    }
  })
}

/**
 * The sort is stable, so models with the same release time keep the order in which they were
 * added. Release times of 0, 300 and 200 give 300, 200, 0.
 */
const newestFirst = (entries: Iterable<Entry>) =>
  [...entries]
    .flatMap(({ provider, models }) => [...models.values()].map((model) => withProviderDefaults(provider, model)))
    .toSorted((one, other) => other.time.released - one.time.released)

/**
 * The order of the checks matters: a disabled provider stays unavailable even with a configured
 * key, and with such a key no connection is needed.
 */
function isAvailable(provider: ProviderV2, integrations: ReadonlyMap<string, IntegrationInfo>) {
  const { id, integrationID, disabled } = provider
  if (disabled === true) return false
  if (hasOwnKey(provider)) return true
  // A provider that names no integration is looked up under its own ID. So it needs a connection
  // as soon as an integration with that ID exists, while a provider that names a missing
  // integration is unavailable.
  const integration = integrations.get(integrationID ?? id)
  // Providers without a sign-in, such as a local server, are always available.
  if (integration === undefined) return integrationID === undefined
  return integration.connections.length > 0
}

interface Entry {
  readonly provider: ProviderV2
  readonly models: Map<string, ModelV2>
}

interface CatalogValue {
  readonly providers: Map<string, Entry>
  default: ModelRef | undefined
}

/**
 * A function, so that each value gets its own map; a shared one would carry changes from one value
 * into the next.
 */
const emptyCatalog = (): CatalogValue => ({ providers: new Map(), default: undefined })

/** The changes that plugins can make to the catalogue. */
function catalogDraft(value: CatalogValue): CatalogDraft {
  const { providers } = value

  // Creates the entry on first use. Updating a model of an unknown provider therefore adds that
  // provider too.
  const entryOf = (id: string) => {
    const entry = providers.get(id) ?? { provider: emptyProvider(id), models: new Map() }
    providers.set(id, entry)
    return entry
  }

  return {
    provider: {
      list: () => [...providers.values()],
      get: (id) => providers.get(id),
      update(id, change) {
        const provider = entryOf(id).provider as Editable<ProviderV2>
        // The ID is restored after the plugin's change because the record must match its map key.
        // Validation comes last, so it sees the record with the address already moved.
        change(provider)
        provider.id = id
        moveAddress(provider)
        assertValid(ProviderV2, provider)
      },
      remove: (id) => void providers.delete(id)
    },
    model: {
      get: (providerID, modelID) => providers.get(providerID)?.models.get(modelID),
      update(providerID, modelID, change) {
        const models = recordDraft(entryOf(providerID).models, ModelV2, "id", (id) => emptyModel(providerID, id))
        models.update(modelID, (model) => {
          change(model)
          // A plugin can't move a model to another provider this way: the model stays in this
          // provider's map, so it must name this provider.
          model.providerID = providerID
          moveAddress(model)
        })
      },
      remove: (providerID, modelID) => void providers.get(providerID)?.models.delete(modelID),
      default: {
        get: () => value.default,
        set: (providerID, modelID) => void (value.default = { providerID, modelID })
      }
    }
  }
}

/** The base URL can be among the options, as in the settings of provider packages. It belongs into `api.url`. */
function moveAddress({ api, request: { body } }: Pick<Editable<ProviderV2>, "api" | "request">) {
  if (typeof body["baseURL"] !== "string") return
  api.url = body["baseURL"]
  // Provider bodies are merged into those of their models, so an address left here would spread to
  // the models' request bodies.
  delete body["baseURL"]
}

/** Returns the model with its provider's settings as defaults. */
const withProviderDefaults = (provider: ProviderV2, model: ModelV2): ModelV2 => ({
  ...model,
  api: withApiDefaults(provider, model),
  request: {
    ...model.request,
    headers: { ...provider.request.headers, ...model.request.headers },
    body: { ...provider.request.body, ...model.request.body }
  }
})

/**
 * If both have a package, the model's settings win key by key: { a: 1, b: 1 } from the provider
 * and { b: 2 } from the model give { a: 1, b: 2 }. The merge is shallow, so a nested object is
 * replaced as a whole.
 */
export function withApiDefaults(provider: Pick<ProviderV2, "api">, { api }: Pick<ModelV2, "api">): ModelV2["api"] {
  const providerApi = provider.api
  if (api.type === "native") {
    // A native model with neither address nor settings takes over the provider's whole api,
    // package included, and keeps only its ID. With either one set, it is left as it is.
    const isUnset = api.url === undefined && Record.isEmptyRecord(api.settings)
    return isUnset ? { ...providerApi, id: api.id } : api
  }
  // The model has a package and the provider has none, so neither the provider's address nor its
  // settings are passed on.
  if (providerApi.type === "native") return api
  const url = api.url ?? providerApi.url
  return { ...api, ...(url !== undefined && { url }), settings: { ...providerApi.settings, ...api.settings } }
}
