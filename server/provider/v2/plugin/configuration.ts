// Adds the configured providers to a location. The configuration takes precedence over the public catalogue.

import { Effect } from "effect"
import type { ModelV2 } from "#common/records/v2/provider.ts"
import { type ConfigV2, latest, settingsOf } from "#server/config/location/config.ts"
import type { ConfigInfoV2 } from "#server/config/location/schema.ts"
import { parseModel } from "#server/config/model-ref.ts"
import { draftOf } from "#server/config/plugin/draft.ts"
import type { ProviderPlugin } from "#server/config/v2/plugin/provider-host.ts"
import type { Editable } from "#server/runtime/registry/records.ts"

type ProviderEntry = NonNullable<ConfigInfoV2["providers"]>[string]
type ModelEntry = NonNullable<ProviderEntry["models"]>[string]

/**
 * Reads the configuration once, when the plugin starts. Both transforms work from that result, so
 * running them again applies the same settings.
 */
export const configurationPlugin = (config: ConfigV2["Service"]): ProviderPlugin => ({
  id: "config-provider",
  effect: Effect.fnUntraced(function* ({ integration, catalog }) {
    const entries = yield* config.entries()
    // Keeps the order of the entries. A provider in two of them appears twice, and the later one
    // is applied on top of the earlier.
    const providers = settingsOf(entries).flatMap((info) => Object.entries(info.providers ?? {}))
    // Collected over all entries first, so a name in one file counts even if only a later file
    // gives the variables.
    const withEnv = new Set(providers.flatMap(([id, { env }]) => (env === undefined ? [] : [id])))

    yield* integration.transform((draft) => {
      for (const [integrationID, { name, env }] of providers) {
        // Without variables, and unknown to the draft so far, a provider doesn't become an
        // integration. Those from the catalogue are found only if its transform has run before.
        if (!withEnv.has(integrationID) && draft.get(integrationID) === undefined) continue
        draft.update(integrationID, (ref) => void (ref.name = name ?? ref.name))
        // Replaces the whole list of variables, including the catalogue's; lists aren't merged.
        if (env !== undefined) draft.method.update({ integrationID, method: { type: "env", names: env } })
      }
    })

    yield* catalog.transform((draft) => {
      const model = latest(entries, "model")
      if (model !== undefined) {
        const { providerID, modelID } = parseModel(model)
        draft.model.default.set(providerID, modelID)
      }
      for (const [id, { name, api, request, models = {} }] of providers) {
        draft.provider.update(id, (provider) => {
          provider.name = name ?? provider.name
          // Replaces the provider's API as a whole, unlike a model's, which is merged. A native
          // API gets empty settings unless it brings its own.
          if (api !== undefined) provider.api = draftOf(api.type === "native" ? { settings: {}, ...api } : api)
          mergeRequest(provider.request, request)
        })
        for (const [modelID, entry] of Object.entries(models)) {
          draft.model.update(id, modelID, (model) => applyEntry(model, draftOf(entry) as Editable<ModelEntry>))
        }
      }
    })
  })
})

/**
 * Changes only what the entry sets, so absent fields keep the values of the catalogue or an
 * earlier file.
 */
function applyEntry(model: Editable<ModelV2>, entry: Editable<ModelEntry>) {
  const { family, name, api, capabilities, request, variants = [], cost, disabled, limit } = entry
  if (family !== undefined) model.family = family
  if (name !== undefined) model.name = name
  // Later spreads win: an entry with just the id x-2 changes the id but keeps the package and URL.
  if (api !== undefined) model.api = { settings: {}, ...model.api, ...api } as Editable<ModelV2>["api"]
  if (capabilities !== undefined) model.capabilities = capabilities
  mergeRequest(model.request, request)
  if (request?.variant !== undefined) model.request.variant = request.variant
  for (const { id, ...settings } of variants) {
    // Variants are matched by id. If one file gives deep an effort of low and a budget of 1, and
    // the next an effort of high, the result is high with a budget of 1.
    const target = model.variants.find((variant) => variant.id === id) ?? { id, headers: {}, body: {} }
    if (!model.variants.includes(target)) model.variants.push(target)
    mergeRequest(target, settings)
  }
  if (cost !== undefined) {
    // Accepts one price or a list, and replaces all earlier prices, tiers included. Missing cache
    // prices become 0.
    model.cost = [cost].flat().map(({ cache, ...prices }) => ({ ...prices, cache: { read: 0, write: 0, ...cache } }))
  }
  if (disabled !== undefined) model.enabled = !disabled
  // An output of 50 over limits of 1000 and 100 leaves the context at 1000. An undefined limit
  // changes nothing.
  Object.assign(model.limit, limit)
}

type Request = ModelV2["variants"][number]

/**
 * Merges one level deep: a nested object in the body replaces the earlier one entirely. Keys that
 * only the earlier request has are kept.
 */
function mergeRequest(request: Pick<Editable<Request>, "headers" | "body">, more?: Partial<Request>) {
  Object.assign(request.headers, more?.headers)
  Object.assign(request.body, more?.body)
}
