// Which models there are, and the way to talk to them.

import type { LanguageModelV4 } from "@ai-sdk/provider"
import { join } from "node:path"
import { Context, Effect, Layer, Schema } from "effect"
import { ModelRef } from "#common/message.ts"
import { type ProviderInfo, type ProviderModel } from "#common/provider.ts"
import { Auth } from "#server/config/auth.ts"
import { Config } from "#server/config/config.ts"
import { parseModel } from "#server/config/model-ref.ts"
import { Catalox } from "#server/provider/catalox.ts"
import { fromCataloxProvider } from "#server/provider/catalox-record.ts"
import { InitError, ModelNotFoundError, NoModelsError, NoProvidersError } from "#server/provider/error.ts"
import { makeLanguageModel } from "#server/provider/language-model.ts"
import { fuzzyMatches, modelSuggestions, smallModel, sort } from "#server/provider/model-choice.ts"
import { usableProviders } from "#server/provider/registry.ts"
import { FSUtil } from "#server/runtime/file-util.ts"
import { Path } from "#server/runtime/global.ts"
import { perInstance } from "#server/runtime/instance.ts"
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
  static readonly layer = Layer.effect(
    Provider,
    Effect.gen(function* () {
      const auth = yield* Auth
      const config = yield* Config
      const catalox = yield* Catalox
      const fs = yield* FSUtil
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
          const catalog = Object.fromEntries(
            Object.entries(feed).map(([id, known]) => [id, fromCataloxProvider(known)])
          )
          return { providers, catalog, languages: new Map<string, LanguageModelV4>() }
        })
      )

      const getModel = Effect.fn("Provider.getModel")(function* (providerID: string, modelID: string) {
        const { providers, catalog } = yield* state
        const provider = providers[providerID]
        const known = catalog[providerID]
        const model = provider?.models[modelID]
        if (model !== undefined) return model

        const missing = { providerID, modelID }
        if (provider === undefined && known === undefined) {
          const suggestions = fuzzyMatches(Object.keys({ ...catalog, ...providers }), providerID)
          return yield* new ModelNotFoundError({ ...missing, suggestions })
        }
        if (provider === undefined && known?.models[modelID] !== undefined) {
          const hint = known.env.length > 0 ? `; it takes its key from ${known.env.join(" or ")}` : ""
          const cause = new Error(`The provider "${providerID}" is not connected${hint}.`)
          return yield* new ModelNotFoundError({ ...missing, cause })
        }
        const [suggestions = []] = [provider, known]
          .map((candidate) => modelSuggestions(candidate, modelID, enableExperimentalModels))
          .filter(({ length }) => length > 0)
        return yield* new ModelNotFoundError({ ...missing, suggestions })
      })

      const getLanguage = Effect.fn("Provider.getLanguage")(function* (model: ProviderModel) {
        const { providers, languages } = yield* state
        const key = `${model.providerID}/${model.id}`
        const made = languages.get(key)
        if (made !== undefined) return made

        const { providerID } = model
        const provider = providers[providerID]
        if (provider === undefined) return yield* new ModelNotFoundError({ providerID, modelID: model.id })
        const language = yield* Effect.tryPromise({
          try: () => makeLanguageModel(provider, model, process.env),
          catch: (cause) => new InitError({ providerID, cause })
        })
        languages.set(key, language)
        return language
      })

      const getSmallModel = Effect.fn("Provider.getSmallModel")(function* (providerID: string) {
        const { small_model } = yield* config.get()
        if (small_model !== undefined) {
          const named = parseModel(small_model)
          return yield* Effect.orElseSucceed(getModel(named.providerID, named.modelID), () => undefined)
        }
        const provider = (yield* state).providers[providerID]
        return provider && smallModel(provider)
      })

      /** What the user's other clients have used last. */
      const recentModels = fs.readFileString(join(Path.state, "model.json")).pipe(
        Effect.flatMap(decodeRecent),
        Effect.map(({ recent }) => recent),
        Effect.orElseSucceed(() => [])
      )

      const defaultModel = Effect.fn("Provider.defaultModel")(function* () {
        const { model, provider: configured = {} } = yield* config.get()
        if (model !== undefined) return parseModel(model)

        const { providers } = yield* state
        const recent = (yield* recentModels).find(({ providerID, modelID }) => providers[providerID]?.models[modelID])
        if (recent !== undefined) return recent

        const named = Object.keys(configured)
        const offered = Object.values(providers).filter(({ id }) => named.length === 0 || named.includes(id))
        const provider = offered.find(({ models }) => Object.keys(models).length > 0) ?? offered[0]
        if (provider === undefined) return yield* new NoProvidersError()
        const [first] = sort(Object.values(provider.models))
        if (first === undefined) return yield* new NoModelsError({ providerID: provider.id })
        return { providerID: provider.id, modelID: first.id }
      })

      return Provider.of({
        list: () => Effect.map(state, ({ providers }) => providers),
        catalog: () => Effect.map(state, ({ catalog }) => catalog),
        getProvider: (providerID) => Effect.map(state, ({ providers }) => providers[providerID]),
        getModel,
        getLanguage,
        getSmallModel,
        defaultModel
      })
    })
  )
  static readonly node = LayerNode.make({
    service: Provider,
    layer: Provider.layer,
    dependencies: [Auth.node, Config.node, Catalox.node, FSUtil.node, RuntimeFlags.node]
  })
}

const decodeRecent = Schema.decodeUnknownEffect(
  Schema.fromJsonString(Schema.Struct({ recent: Schema.Array(ModelRef) }))
)
