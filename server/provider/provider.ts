// The available providers and models, and the clients to call them.

import { join } from "node:path"
import type { LanguageModelV4 } from "@ai-sdk/provider"
import { Context, Effect, Layer, Record, Schema } from "effect"
import { ModelRef } from "#common/records/message.ts"
import type { ProviderInfo, ProviderModel } from "#common/records/provider.ts"
import { Auth } from "#server/config/auth.ts"
import { Config } from "#server/config/config.ts"
import { parseModel } from "#server/config/model-ref.ts"
import { renamingCount } from "#server/config/names.ts"
import { Npm } from "#server/config/npm/npm.ts"
import { Plugin } from "#server/config/plugin/plugin.ts"
import { type Connection, invalidSettingError } from "#server/provider/advice.ts"
import { Catalox } from "#server/provider/catalox/catalox.ts"
import { fromCataloxProvider } from "#server/provider/catalox/record.ts"
import { InitError, ModelNotFoundError, NoModelsError, NoProvidersError, SettingError } from "#server/provider/error.ts"
import { ModelLists } from "#server/provider/list/lists.ts"
import { fuzzyMatches, modelSuggestions, smallModel, sort } from "#server/provider/model/choice.ts"
import { toPublicInfo } from "#server/provider/public-info.ts"
import { usableProviders } from "#server/provider/registry/registry.ts"
import { accessTo, findInvalidSetting } from "#server/provider/sdk/access.ts"
import { languageModelFactory } from "#server/provider/sdk/language-model.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Path } from "#server/runtime/global.ts"
import { currentInstance, perInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"

/**
 * Each open folder has its own state behind these methods: its usable providers and the clients
 * built for them. The usual path is getModel, then getLanguage, which obtains the connection
 * itself. Ids may be arbitrary text, and an unknown one gives undefined or a ModelNotFoundError,
 * never an inherited object member.
 */
export class Provider extends Context.Service<
  Provider,
  {
    /** Returns the usable providers, by id. Asks their services in the background which models they have now. */
    readonly list: () => Effect.Effect<Readonly<Record<string, ProviderInfo>>>
    /** All providers of the public catalogue, usable or not. */
    readonly catalog: () => Effect.Effect<Readonly<Record<string, ProviderInfo>>>
    readonly getProvider: (providerID: string) => Effect.Effect<ProviderInfo | undefined>
    readonly getModel: (providerID: string, modelID: string) => Effect.Effect<ProviderModel, ModelNotFoundError>
    /** Fails if the provider's settings are invalid or incomplete. */
    readonly getConnection: (model: ProviderModel) => Effect.Effect<Connection, ModelNotFoundError | SettingError>
    readonly getLanguage: (
      model: ProviderModel
    ) => Effect.Effect<LanguageModelV4, ModelNotFoundError | SettingError | InitError>
    /** Returns the provider's first model whose id contains one of the fragments. Earlier fragments take precedence. */
    readonly closest: (providerID: string, fragments: readonly string[]) => Effect.Effect<ModelRef | undefined>
    /**
     * With a configured small model, the result can belong to another provider than the one asked
     * for. It is undefined if that model or the provider can't be found.
     */
    readonly getSmallModel: (providerID: string) => Effect.Effect<ProviderModel | undefined>
    readonly defaultModel: () => Effect.Effect<ModelRef, NoProvidersError | NoModelsError>
  }
>()("@kestrune/Provider") {
  /**
   * The generator runs when the layer is built, not here, so it can use the constants that are
   * initialised further down in the module.
   */
  static readonly layer = Layer.effect(Provider, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: Provider,
    layer: Provider.layer,
    dependencies: [
      Auth.node,
      Config.node,
      Catalox.node,
      FSUtil.node,
      ModelLists.node,
      Npm.node,
      Plugin.node,
      RuntimeFlags.node
    ]
  })
}

function* make() {
  const auth = yield* Auth
  const config = yield* Config
  const catalox = yield* Catalox
  const fs = yield* FSUtil
  const modelLists = yield* ModelLists
  const npm = yield* Npm
  const plugin = yield* Plugin
  const { enableExperimentalModels } = yield* RuntimeFlags

  // One stamp for three sources of change. With counters at 2, 0 and 1 it is 3, and a step in any
  // of them makes it 4. This works as long as no counter goes down, which could cancel out a rise
  // in another.
  const revisionOfSettings = () => auth.revision() + renamingCount() + modelLists.revision()
  const state = yield* perInstance(
    Effect.gen(function* () {
      // Read before anything is loaded. A change that arrives during loading then leaves an older
      // number here, and the next use rebuilds the state. Read at the end, the number could vouch
      // for data that was already outdated.
      const revision = revisionOfSettings()
      // Plugins are loaded first, because they may change the configuration.
      const hooks = yield* plugin.list()
      const feed = yield* catalox.get()
      const catalogRevision = catalox.revision()
      const run = Effect.runPromiseWith(yield* Effect.context())
      const info = yield* config.get()
      const lists = Record.map(info.provider ?? {}, ({ options }) => modelLists.get(options?.["baseURL"]))
      const registry = yield* usableProviders({
        feed,
        config: info,
        lists: yield* Effect.all(lists, { concurrency: "unbounded" }),
        credentials: yield* auth.all(),
        // Reads the credential at the time of the call, not from the snapshot above, so that
        // renewed tokens are found without a rebuild of the state.
        readCredential: (providerID) => run(auth.get(providerID)),
        environment: process.env,
        hooks,
        directory: (yield* currentInstance).directory,
        enableExperimentalModels
      })
      const makeLanguage = languageModelFactory(npm, registry.namedPackages)
      // The clients are kept with the state they were built from. A rebuild starts with an empty
      // map, so getLanguage doesn't go on handing out clients made with an old key.
      return { ...registry, revision, feed, catalogRevision, makeLanguage, models: new Map<string, LanguageModelV4>() }
    }),
    // Rebuilt after a credential, a name or a service's list has changed, or if there was no catalogue yet and now there
    // is one.
    ({ revision, feed, catalogRevision }) =>
      revision === revisionOfSettings() && (!Record.isEmptyRecord(feed) || catalogRevision === catalox.revision())
  )

  /** Built only when needed, because it contains thousands of models. */
  const wholeCatalog = yield* perInstance(
    Effect.map(state, ({ feed }) => Record.map(feed, fromCataloxProvider)),
    (catalog) => !Record.isEmptyRecord(catalog)
  )

  const getModel = Effect.fn("Provider.getModel")(function* (providerID: string, modelID: string) {
    const { providers } = yield* state
    const provider = ownValue(providers, providerID)
    const model = ownValue(provider?.models, modelID)
    if (model !== undefined) return model

    const catalog = yield* wholeCatalog
    const known = ownValue(catalog, providerID)
    const missing = { providerID, modelID }
    if (provider === undefined && known === undefined) {
      const suggestions = fuzzyMatches(Object.keys({ ...catalog, ...providers }), providerID)
      return yield* new ModelNotFoundError({ ...missing, suggestions })
    }
    // The first list with an entry wins: suggestions from the usable provider come before those
    // from the catalogue, which may name models that the user can't use yet. If both are empty, so
    // is the result.
    const [suggestions = []] = [provider, known]
      .map((candidate) => modelSuggestions(candidate, modelID, enableExperimentalModels))
      .filter(({ length }) => length > 0)
    return yield* new ModelNotFoundError({ ...missing, suggestions })
  })

  const getConnection = Effect.fnUntraced(function* (model: ProviderModel) {
    const { providerID } = model
    const { providers, findings } = yield* state
    // Looked up anew, since the caller may hold a model from before a rebuild, and its provider
    // may be gone by now.
    const provider = ownValue(providers, providerID)
    if (provider === undefined) return yield* new ModelNotFoundError({ providerID, modelID: model.id })
    const { missing, vars, autoload = false } = findings.get(providerID) ?? {}
    if (missing !== undefined) return yield* new SettingError({ providerID, message: missing })

    // Values found for this provider take precedence over the process environment, even empty
    // ones, because ?? passes over only null and undefined.
    const access = accessTo(provider, model, (name) => vars?.[name] ?? process.env[name])
    const variables = yield* config.unsetVariables()
    // Settings are paths. For the option baseURL of the provider lab, the path joined with dots
    // has to be provider.lab.options.baseURL.
    const unsetVariableOf = (option: string) =>
      variables.find(({ setting }) => setting.join(".") === `provider.${providerID}.options.${option}`)?.variable
    const connection: Connection = { provider, access, hasLoaderCredentials: autoload, unsetVariableOf }
    const invalid = findInvalidSetting(provider, model, access)
    return invalid === undefined ? connection : yield* invalidSettingError(connection, invalid)
  })

  const getLanguage = Effect.fn("Provider.getLanguage")(function* (model: ProviderModel) {
    const { models, findings, makeLanguage } = yield* state
    // The package is part of the key, so the same model reached through another package gets a
    // client of its own.
    const key = `${model.providerID}/${model.id} ${model.api.npm}`
    const cachedModel = models.get(key)
    if (cachedModel !== undefined) return cachedModel
    const { provider, access } = yield* getConnection(model)
    const language = yield* makeLanguage({ provider, model, access, findings: findings.get(provider.id) })
    // Only a success is stored, so a failure is tried again at the next call. Two calls at the
    // same time may both build a client, and the later one stays in the map.
    models.set(key, language)
    return language
  })

  const closest = Effect.fn("Provider.closest")(function* (providerID: string, fragments: readonly string[]) {
    const ids = Object.keys(ownValue((yield* state).providers, providerID)?.models ?? {})
    // Goes through the fragments first and the ids second. With the ids gpt-5 and gpt-6-mini, the
    // fragments mini and gpt give gpt-6-mini, gpt-5, gpt-6-mini, of which the first is taken.
    const [modelID] = fragments.flatMap((fragment) => ids.filter((id) => id.includes(fragment)))
    return modelID === undefined ? undefined : { providerID, modelID }
  })

  const getSmallModel = Effect.fn("Provider.getSmallModel")(function* (providerID: string) {
    const { small_model } = yield* config.get()
    if (small_model !== undefined) {
      const named = parseModel(small_model)
      // There is no fallback to the provider's own small model: a configured one that can't be
      // found gives undefined.
      return yield* Effect.orElseSucceed(getModel(named.providerID, named.modelID), () => undefined)
    }
    const provider = ownValue((yield* state).providers, providerID)
    if (provider === undefined) return undefined
    const input = { provider: toPublicInfo(provider, yield* config.get()) }
    // Starts empty for the plugins to fill. They are shown only the provider's public copy, and if
    // no model comes back, smallModel decides from the full record.
    const choice: { model?: ProviderModel } = {}
    const { model } = yield* plugin.trigger("experimental.provider.small_model", input, choice)
    return model ?? smallModel(provider)
  })

  /** The models that the user's other clients have used last. */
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
      if (ownValue(ownValue(providers, providerID)?.models, modelID) !== undefined) return { providerID, modelID }
    }

    const named = Object.keys(configured)
    // As soon as the configuration names providers, only those count here, even if others are
    // usable. If it names none, the first usable one is taken.
    const provider = Object.values(providers).find(({ id }) => named.length === 0 || named.includes(id))
    if (provider === undefined) return yield* new NoProvidersError()
    const [first] = sort(Object.values(provider.models))
    // No other provider is tried, so a first provider without models ends the search, whatever
    // follows it.
    if (first === undefined) return yield* new NoModelsError({ providerID: provider.id })
    return { providerID: provider.id, modelID: first.id }
  })

  return Provider.of({
    list: Effect.fn("Provider.list")(function* () {
      const { providers } = yield* state
      // The state has been read already, so the caller gets what is known now. A list that arrives
      // later raises the revision, and the next call rebuilds the state.
      yield* modelLists.renew(Object.values(providers))
      return providers
    }),
    catalog: () => wholeCatalog,
    getProvider: Effect.fn("Provider.getProvider")((providerID) =>
      Effect.map(state, ({ providers }) => ownValue(providers, providerID))
    ),
    getModel,
    getConnection,
    getLanguage,
    closest,
    getSmallModel,
    defaultModel
  })
}

/**
 * Entries are left unknown here and sorted out by isModelRef, so one malformed entry doesn't cost
 * the whole list.
 */
const decodeRecent = Schema.decodeUnknownEffect(
  Schema.fromJsonString(Schema.Struct({ recent: Schema.Array(Schema.Unknown) }))
)
const isModelRef = Schema.is(ModelRef)

/** Names come from outside, and one may be "constructor". */
const ownValue = <A>(table: Readonly<Record<string, A>> | undefined, name: string) =>
  table !== undefined && Object.hasOwn(table, name) ? table[name] : undefined
