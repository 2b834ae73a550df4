// Which models there are, and the way to talk to them.

import { join } from "node:path"
import type { LanguageModelV4 } from "@ai-sdk/provider"
import { Context, Effect, Layer, Record, Schema } from "effect"
import { ModelRef } from "#common/message.ts"
import { type ProviderInfo, type ProviderModel } from "#common/provider.ts"
import { Auth } from "#server/config/auth.ts"
import { Config } from "#server/config/config.ts"
import { parseModel } from "#server/config/model-ref.ts"
import { Plugin } from "#server/config/plugin/plugin.ts"
import { Catalox } from "#server/provider/catalox/catalox.ts"
import { fromCataloxProvider } from "#server/provider/catalox/record.ts"
import { InitError, ModelNotFoundError, NoModelsError, NoProvidersError } from "#server/provider/error.ts"
import { makeLanguageModel, type SDK } from "#server/provider/language-model.ts"
import { fuzzyMatches, modelSuggestions, smallModel, sort } from "#server/provider/model-choice.ts"
import { toPublicInfo, usableProviders } from "#server/provider/registry.ts"
import { FSUtil } from "#server/runtime/file-util.ts"
import { Path } from "#server/runtime/global.ts"
import { perInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"

export class Provider extends Context.Service<
  Provider,
  {
    /** The providers that can be used, by identifier. */
    readonly list: () => Effect.Effect<Readonly<Record<string, ProviderInfo>>>
    /** Every provider of the catalogue feed, used or not. */
    readonly catalog: () => Effect.Effect<Readonly<Record<string, ProviderInfo>>>
    readonly getProvider: (providerID: string) => Effect.Effect<ProviderInfo | undefined>
    readonly getModel: (providerID: string, modelID: string) => Effect.Effect<ProviderModel, ModelNotFoundError>
    readonly getLanguage: (model: ProviderModel) => Effect.Effect<LanguageModelV4, ModelNotFoundError | InitError>
    readonly getSmallModel: (providerID: string) => Effect.Effect<ProviderModel | undefined>
    readonly defaultModel: () => Effect.Effect<ModelRef, NoProvidersError | NoModelsError>
  }
>()("@kestrune/Provider") {
  static readonly layer = Layer.effect(Provider, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: Provider,
    layer: Provider.layer,
    dependencies: [Auth.node, Config.node, Catalox.node, FSUtil.node, Plugin.node, RuntimeFlags.node]
  })
}

function* make() {
  const auth = yield* Auth
  const config = yield* Config
  const catalox = yield* Catalox
  const fs = yield* FSUtil
  const plugin = yield* Plugin
  const { enableExperimentalModels } = yield* RuntimeFlags

  const state = yield* perInstance(
    Effect.gen(function* () {
      const feed = yield* catalox.get()
      const providers = usableProviders({
        feed,
        config: yield* config.get(),
        credentials: yield* auth.all(),
        environment: process.env,
        enableExperimentalModels
      })
      return { providers, feed, models: new Map<string, LanguageModelV4>(), sdk: new Map<string, SDK>() }
    })
  )

  /** Thousands of models, which a turn has no use for. */
  const wholeCatalog = yield* perInstance(Effect.map(state, ({ feed }) => Record.map(feed, fromCataloxProvider)))

  const getModel = Effect.fn("Provider.getModel")(function* (providerID: string, modelID: string) {
    const { providers } = yield* state
    const provider = own(providers, providerID)
    const model = own(provider?.models, modelID)
    if (model !== undefined) return model

    const catalog = yield* wholeCatalog
    const known = own(catalog, providerID)
    const missing = { providerID, modelID }
    if (provider === undefined && known === undefined) {
      const suggestions = fuzzyMatches(Object.keys({ ...catalog, ...providers }), providerID)
      return yield* new ModelNotFoundError({ ...missing, suggestions })
    }
    const [suggestions = []] = [provider, known]
      .map((candidate) => modelSuggestions(candidate, modelID, enableExperimentalModels))
      .filter(({ length }) => length > 0)
    return yield* new ModelNotFoundError({ ...missing, suggestions })
  })

  const getLanguage = Effect.fn("Provider.getLanguage")(function* (model: ProviderModel) {
    const { providers, models, sdk } = yield* state
    const key = `${model.providerID}/${model.id}`
    const made = models.get(key)
    if (made !== undefined) return made

    const { providerID } = model
    const provider = providers[providerID]
    if (provider === undefined) return yield* new ModelNotFoundError({ providerID, modelID: model.id })
    const language = yield* Effect.tryPromise({
      try: () => makeLanguageModel(provider, model, process.env, sdk),
      catch: (cause) => new InitError({ providerID, cause })
    })
    models.set(key, language)
    return language
  })

  const getSmallModel = Effect.fn("Provider.getSmallModel")(function* (providerID: string) {
    const { small_model } = yield* config.get()
    if (small_model !== undefined) {
      const named = parseModel(small_model)
      return yield* Effect.orElseSucceed(getModel(named.providerID, named.modelID), () => undefined)
    }
    const provider = own((yield* state).providers, providerID)
    if (provider === undefined) return undefined
    const input = { provider: toPublicInfo(provider) }
    const choice: { model?: ProviderModel } = {}
    const { model } = yield* plugin.trigger("experimental.provider.small_model", input, choice)
    return model ?? smallModel(provider)
  })

  /** What the user's other clients have used last. */
  const recentModels = fs.readFileString(join(Path.state, "model.json")).pipe(
    Effect.flatMap(decodeRecent),
    Effect.map(({ recent }) => recent.filter(isModelRef)),
    Effect.orElseSucceed(() => [])
  )

  const defaultModel = Effect.fn("Provider.defaultModel")(function* () {
    const { model, provider: configured = {} } = yield* config.get()
    if (model !== undefined) return parseModel(model)

    const { providers } = yield* state
    for (const { providerID, modelID } of yield* recentModels) {
      if (own(own(providers, providerID)?.models, modelID) !== undefined) return { providerID, modelID }
    }

    const named = Object.keys(configured)
    const provider = Object.values(providers).find(({ id }) => named.length === 0 || named.includes(id))
    if (provider === undefined) return yield* new NoProvidersError()
    const [first] = sort(Object.values(provider.models))
    if (first === undefined) return yield* new NoModelsError({ providerID: provider.id })
    return { providerID: provider.id, modelID: first.id }
  })

  return Provider.of({
    list: Effect.fn("Provider.list")(() => Effect.map(state, ({ providers }) => providers)),
    catalog: () => wholeCatalog,
    getProvider: Effect.fn("Provider.getProvider")((providerID) =>
      Effect.map(state, ({ providers }) => own(providers, providerID))
    ),
    getModel,
    getLanguage,
    getSmallModel,
    defaultModel
  })
}

const decodeRecent = Schema.decodeUnknownEffect(
  Schema.fromJsonString(Schema.Struct({ recent: Schema.Array(Schema.Unknown) }))
)
const isModelRef = Schema.is(ModelRef)

/** Names come from outside, and "constructor" is one. */
const own = <A>(table: Readonly<Record<string, A>> | undefined, name: string) =>
  table !== undefined && Object.hasOwn(table, name) ? table[name] : undefined
