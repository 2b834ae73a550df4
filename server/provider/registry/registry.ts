// Which providers and models can be used. Each source has its say in turn, and a later one holds over an earlier one.

import { Effect, Schema } from "effect"
import { isRecord } from "#common/json.ts"
import { type ProviderInfo, ProviderModel } from "#common/provider.ts"
import { isSensitiveName } from "#server/llm/sensitive-name.ts"
import { loaders } from "#server/provider/loader/table.ts"
import { isListed, packageOf } from "#server/provider/package.ts"
import { configuredProvider, packagesNamedIn } from "#server/provider/registry/configured.ts"
import { type Draft, isEnabled, knownProvider, mergeProvider, type Sources } from "#server/provider/registry/draft.ts"
import { variants } from "#server/provider/variant/variant.ts"
import { errorMessage } from "#server/runtime/error/text.ts"

interface Registry extends Omit<Draft, "providers"> {
  readonly providers: Readonly<Record<string, ProviderInfo>>
}

export const usableProviders = Effect.fn("Provider.state")(function* (sources: Sources) {
  const draft: Draft = { providers: new Map(), findings: new Map(), namedPackages: new Set() }
  for (const pass of passes) yield* pass(draft, sources)
  const ranked = [...draft.providers.values()].toSorted((one, other) => rankOf(one) - rankOf(other))
  return { ...draft, providers: Object.fromEntries(ranked.map((provider) => [provider.id, provider])) } as Registry
})

type Pass = (draft: Draft, sources: Sources) => Effect.Effect<void>

/** A pass that waits for nothing. */
const atOnce =
  (pass: (draft: Draft, sources: Sources) => void): Pass =>
  (draft, sources) =>
    Effect.sync(() => pass(draft, sources))

const fromConfiguration = atOnce(({ providers, namedPackages }, sources) => {
  for (const [id, entry] of Object.entries(sources.config.provider ?? {})) {
    if (!isEnabled(sources.config, id)) continue
    providers.set(id, configuredProvider(knownProvider(sources, id) ?? { id, name: id, models: {} }, entry))
    for (const name of packagesNamedIn(entry)) namedPackages.add(name)
  }
})

const fromEnvironment = atOnce((draft, sources) => {
  for (const [id, { env = [] }] of [...Object.entries(sources.feed), ...draft.providers]) {
    const names = (draft.providers.get(id)?.env ?? env).filter(holdsKey)
    const key = names.map((name) => sources.environment[name]).find(Boolean)
    if (key) mergeProvider(draft, sources, id, { source: "env", key })
  }
})

/** The catalogue also lists variables that name an account, a region or a file. Those are for the loaders. */
const holdsKey = (name: string, _: number, all: readonly string[]) =>
  (all.length === 1 || isSensitiveName(name) || /_(KEY|PAT)$/i.test(name)) &&
  !/^AWS_(ACCESS_KEY_ID|SECRET_ACCESS_KEY|SESSION_TOKEN)$|_CREDENTIALS$/.test(name)

const fromCredentials = atOnce((draft, sources) => {
  for (const [id, credential] of Object.entries(sources.credentials)) {
    if (credential.type === "wellknown") continue
    // A token expires, and only a plugin can renew it: a key from the environment is the safer one.
    const key = credential.type === "api" ? credential.key : (draft.providers.get(id)?.key ?? credential.access)
    mergeProvider(draft, sources, id, { source: "api", key })
  }
})

const fromSignIns: Pass = Effect.fnUntraced(function* (draft, sources) {
  for (const { auth } of sources.hooks) {
    const provider = auth && draft.providers.get(auth.provider)
    if (!auth?.loader || provider === undefined || !Object.hasOwn(sources.credentials, provider.id)) continue
    const options = yield* outside(provider, "a plugin's auth loader", () =>
      auth.loader?.(() => sources.readCredential(provider.id), provider)
    )
    if (isRecord(options)) mergeProvider(draft, sources, provider.id, { options })
  }
})

const fromLoaders = atOnce((draft, sources) => {
  const { credentials, environment, directory } = sources
  for (const [id, load] of Object.entries(loaders)) {
    const { options = {}, source = "custom" } = draft.providers.get(id) ?? {}
    const findings = load({ options, source, credential: credentials[id], environment, directory })
    if (findings.autoload || draft.providers.has(id)) {
      mergeProvider(draft, sources, id, { options: findings.options ?? {} })
    }
    if (draft.providers.has(id)) draft.findings.set(id, findings)
  }
})

const fromDiscovery: Pass = Effect.fnUntraced(function* ({ providers, findings }) {
  for (const provider of providers.values()) {
    const discover = findings.get(provider.id)?.discoverModels
    const found = (discover && (yield* outside(provider, "the discovery of models", discover))) ?? []
    const added = found.filter(({ id }) => !Object.hasOwn(provider.models, id)).map((model) => [model.id, model])
    if (added.length === 0) continue
    providers.set(provider.id, { ...provider, models: { ...provider.models, ...Object.fromEntries(added) } })
  }
})

const fromPluginModels: Pass = Effect.fnUntraced(function* (draft, sources) {
  for (const { provider: hook } of sources.hooks) {
    if (!hook?.models) continue
    // Nothing else could open a provider that only the plugin knows.
    if (!Object.hasOwn(sources.feed, hook.id)) mergeProvider(draft, sources, hook.id, {})
    const provider = draft.providers.get(hook.id)
    if (provider === undefined) continue
    const auth = sources.credentials[provider.id]
    const given = yield* outside(provider, "a plugin's list of models", () => hook.models?.(provider, { auth }))
    if (!isRecord(given)) continue

    const known = new Set(Object.values(provider.models).map(({ api }) => api.npm))
    const models: Record<string, ProviderModel> = {}
    for (const [id, record] of Object.entries<Partial<ProviderModel>>(given)) {
      const model = { variants: {}, ...record, id, providerID: provider.id }
      if (!isModel(model)) {
        yield* Effect.logWarning("a plugin gave an incomplete model", { providerID: provider.id, modelID: id })
        continue
      }
      models[id] = record.variants === undefined ? { ...model, variants: variants(model) } : model
      // To hand the catalogue's record back is not to vouch for its package.
      if (!known.has(model.api.npm)) draft.namedPackages.add(model.api.npm)
    }
    draft.providers.set(provider.id, { ...provider, models })
  }
})

const isModel = Schema.is(ProviderModel)

const keepOffered = atOnce(({ providers, namedPackages }, { config, enableExperimentalModels }) => {
  for (const provider of providers.values()) {
    const entry = config.provider?.[provider.id]
    const isOffered = (model: ProviderModel) => {
      const { id, api, status } = model
      if (entry?.whitelist?.includes(id) === false || entry?.blacklist?.includes(id)) return false
      if (entry?.models?.[id] !== undefined) return true
      const isCurrent = status !== "deprecated" && (status !== "alpha" || enableExperimentalModels)
      return isCurrent && (isListed(api.npm) ? packageOf(model).load !== undefined : namedPackages.has(api.npm))
    }
    const models = Object.entries(provider.models).filter(([, model]) => isOffered(model))
    if (entry === undefined && models.length === 0) providers.delete(provider.id)
    else providers.set(provider.id, { ...provider, models: Object.fromEntries(models) })
  }
})

const passes = [
  fromConfiguration,
  fromEnvironment,
  fromCredentials,
  fromSignIns,
  fromLoaders,
  fromDiscovery,
  fromPluginModels,
  keepOffered
]

/** The first prompt of a folder waits for this. */
const patience = "10 seconds"

/** Calls code that is not ours. When it fails or stalls, the provider stays as it was, and all others work. */
const outside = <A>({ id }: ProviderInfo, what: string, call: () => A | Promise<A>) =>
  Effect.tryPromise({ try: async () => call(), catch: errorMessage }).pipe(
    Effect.timeoutOrElse({ duration: patience, orElse: () => Effect.fail(`no answer within ${patience}`) }),
    Effect.catch((error) => Effect.as(Effect.logWarning(`${what} failed`, { providerID: id, error }), undefined))
  )

/** What the user named herself comes first, then what she signed in to, then what her computer happens to open. */
const explicitness = ["config", "api", "env", "custom"]
/** An entry without models, which only holds a key or an address, must not keep the others from being the default. */
const rankOf = ({ source, models }: ProviderInfo) =>
  Object.keys(models).length === 0 ? explicitness.length : explicitness.indexOf(source)
