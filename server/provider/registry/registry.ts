// Determines which providers and models can be used. Each pass reads one source, and later passes take precedence.

import { Effect, Record, Schema } from "effect"
import { isRecord } from "#common/json.ts"
import type { AuthInfo } from "#common/records/auth.ts"
import type { ConfigInfo } from "#common/records/config/config.ts"
import { type ProviderInfo, ProviderModel } from "#common/records/provider.ts"
import type { Hooks } from "#server/config/plugin/hooks.ts"
import { mergeRecords } from "#server/llm/merge.ts"
import { isSensitiveName } from "#server/llm/secrets.ts"
import { type Feed, fromCataloxProvider } from "#server/provider/catalox/record.ts"
import type { ListedModel } from "#server/provider/list/listed.ts"
import type { Findings, Variables } from "#server/provider/loader/loader.ts"
import { loaders } from "#server/provider/loader/table.ts"
import { isKnownPackage, packageOf } from "#server/provider/package.ts"
import { configuredProvider, packagesNamedIn } from "#server/provider/registry/configured.ts"
import { mayUseEnvironmentKeys } from "#server/provider/registry/environment-key.ts"
import { variants } from "#server/provider/variant/variant.ts"
import { errorMessage } from "#server/runtime/error/text.ts"

export interface Sources {
  readonly feed: Feed
  readonly config: ConfigInfo
  /** What the services of the configured providers say about their models, by provider id. */
  readonly lists: Readonly<Record<string, readonly ListedModel[]>>
  readonly credentials: Readonly<Record<string, AuthInfo>>
  /** Reads the current credential, for plugins that refresh tokens. */
  readonly readCredential: (providerID: string) => Promise<AuthInfo | undefined>
  readonly environment: Variables
  readonly hooks: readonly Hooks[]
  readonly directory: string
  readonly enableExperimentalModels: boolean
}

/** The providers while the passes run. */
interface Draft {
  readonly providers: Map<string, ProviderInfo>
  /** The results of the loaders, by provider id. */
  readonly findings: Map<string, Findings>
  /**
   * The packages that the configuration or a plugin names. Only these may be installed: the catalogue is downloaded,
   * and must not be able to run code.
   */
  readonly namedPackages: Set<string>
}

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

/** A synchronous pass. */
const syncPass =
  (pass: (draft: Draft, sources: Sources) => void): Pass =>
  (draft, sources) =>
    Effect.sync(() => pass(draft, sources))

const fromConfiguration = syncPass(({ providers, namedPackages }, sources) => {
  for (const [id, entry] of Object.entries(sources.config.provider ?? {})) {
    if (!isEnabled(sources.config, id)) continue
    const known = knownProvider(sources, id) ?? { id, name: id, models: {} }
    providers.set(id, configuredProvider(known, entry, sources.lists[id]))
    for (const name of packagesNamedIn(entry)) namedPackages.add(name)
  }
})

const fromEnvironment = syncPass((draft, sources) => {
  for (const [id, { env = [] }] of [...Object.entries(sources.feed), ...draft.providers]) {
    const names = (draft.providers.get(id)?.env ?? env).filter(isKeyVariable)
    const key = names.map((name) => sources.environment[name]).find(Boolean)
    if (key && mayUseKeys(sources, id)) mergeProvider(draft, sources, id, { source: "env", key })
  }
})

function mayUseKeys(sources: Sources, id: string) {
  const { npm, env, api, options = {}, models = {} } = sources.config.provider?.[id] ?? {}
  const address = options["endpoint"] || options["baseURL"]
  const otherAddresses = [api, ...Object.values(models).map(({ provider }) => provider?.api)]
  return mayUseEnvironmentKeys(sources, id, { npm, env, addresses: address ? [address] : otherAddresses })
}

/** The catalogue also lists variables for an account, a region or a file, which only the loaders use. */
const isKeyVariable = (name: string, _: number, all: readonly string[]) =>
  (all.length === 1 || isSecretVariable(name)) &&
  !/^AWS_(ACCESS_KEY_ID|SECRET_ACCESS_KEY|SESSION_TOKEN)$|_CREDENTIALS$/.test(name)

const isSecretVariable = (name: string) => isSensitiveName(name) || /_(KEY|PAT)$/i.test(name)

/** A profile stands for a sign-in to AWS. */
const withoutKeys = (environment: Variables) =>
  Record.filter(environment, (_, name) => !isSecretVariable(name) && name !== "AWS_PROFILE")

const fromCredentials = syncPass((draft, sources) => {
  for (const [id, credential] of Object.entries(sources.credentials)) {
    if (credential.type === "wellknown") continue
    // An OAuth token expires and only a plugin can refresh it, so a key from the environment takes precedence.
    const key = credential.type === "api" ? credential.key : (draft.providers.get(id)?.key ?? credential.access)
    mergeProvider(draft, sources, id, { source: "api", key })
  }
})

const fromSignIns: Pass = Effect.fnUntraced(function* (draft, sources) {
  for (const { auth } of sources.hooks) {
    const provider = auth && draft.providers.get(auth.provider)
    if (!auth?.loader || provider === undefined || !Object.hasOwn(sources.credentials, provider.id)) continue
    const options = yield* callSafely(provider, "a plugin's auth loader", () =>
      auth.loader?.(() => sources.readCredential(provider.id), provider)
    )
    if (isRecord(options)) mergeProvider(draft, sources, provider.id, { options })
  }
})

const fromLoaders = syncPass((draft, sources) => {
  const { credentials, directory } = sources
  for (const [id, load] of Object.entries(loaders)) {
    const environment = mayUseKeys(sources, id) ? sources.environment : withoutKeys(sources.environment)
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
    const found = (discover && (yield* callSafely(provider, "the discovery of models", discover))) ?? []
    const added = found.filter(({ id }) => !Object.hasOwn(provider.models, id)).map((model) => [model.id, model])
    if (added.length === 0) continue
    providers.set(provider.id, { ...provider, models: { ...provider.models, ...Object.fromEntries(added) } })
  }
})

const fromPluginModels: Pass = Effect.fnUntraced(function* (draft, sources) {
  for (const { provider: hook } of sources.hooks) {
    if (!hook?.models) continue
    // Adds a provider that only the plugin knows.
    if (!Object.hasOwn(sources.feed, hook.id)) mergeProvider(draft, sources, hook.id, {})
    const provider = draft.providers.get(hook.id)
    if (provider === undefined) continue
    const auth = sources.credentials[provider.id]
    const pluginModels = yield* callSafely(provider, "a plugin's list of models", () =>
      hook.models?.(provider, { auth })
    )
    if (!isRecord(pluginModels)) continue

    const existingPackages = new Set(Object.values(provider.models).map(({ api }) => api.npm))
    const models: Record<string, ProviderModel> = {}
    for (const [id, record] of Object.entries<Partial<ProviderModel>>(pluginModels)) {
      const model = { variants: {}, ...record, id, providerID: provider.id }
      if (!isModel(model)) {
        yield* Effect.logWarning("a plugin gave an incomplete model", { providerID: provider.id, modelID: id })
        continue
      }
      models[id] = record.variants === undefined ? { ...model, variants: variants(model) } : model
      // Trusts only packages that the plugin has added. One that was already in the record may come from the catalogue.
      if (!existingPackages.has(model.api.npm)) draft.namedPackages.add(model.api.npm)
    }
    draft.providers.set(provider.id, { ...provider, models })
  }
})

const isModel = Schema.is(ProviderModel)

const keepOffered = syncPass(({ providers, namedPackages }, { config, enableExperimentalModels }) => {
  for (const provider of providers.values()) {
    const entry = config.provider?.[provider.id]
    const isOffered = (model: ProviderModel) => {
      const { id, api, status } = model
      if (entry?.whitelist?.includes(id) === false || entry?.blacklist?.includes(id)) return false
      if (entry?.models?.[id] !== undefined) return true
      const isCurrent = status !== "deprecated" && (status !== "alpha" || enableExperimentalModels)
      return isCurrent && (isKnownPackage(api.npm) ? packageOf(model).load !== undefined : namedPackages.has(api.npm))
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

/** The first prompt in a folder waits for this. */
const pluginTimeout = "10 seconds"

/** Calls a plugin or loader. If it fails or hangs, the provider remains unchanged, and the others are not affected. */
const callSafely = <A>({ id }: ProviderInfo, what: string, call: () => A | Promise<A>) =>
  Effect.tryPromise({ try: async () => call(), catch: errorMessage }).pipe(
    Effect.timeoutOrElse({ duration: pluginTimeout, orElse: () => Effect.fail(`no answer within ${pluginTimeout}`) }),
    Effect.catch((error) => Effect.as(Effect.logWarning(`${what} failed`, { providerID: id, error }), undefined))
  )

/** Order of the providers: configured ones, then those with a stored credential, then those found on the computer. */
const sourceOrder = ["config", "api", "env", "custom"]

/**
 * Providers without models come last. Such an entry may only contain a key or a URL, and must not become the default.
 */
const rankOf = ({ source, models }: ProviderInfo) =>
  Object.keys(models).length === 0 ? sourceOrder.length : sourceOrder.indexOf(source)

export const isEnabled = ({ enabled_providers: enabled, disabled_providers: disabled }: ConfigInfo, id: string) =>
  enabled?.includes(id) !== false && disabled?.includes(id) !== true

/** Returns the catalogue's record, or an empty one for a provider that only a plugin knows. */
function knownProvider({ feed, hooks }: Sources, id: string) {
  if (Object.hasOwn(feed, id)) return feed[id]
  const isOfPlugin = hooks.some(({ provider, auth }) => provider?.id === id || auth?.provider === id)
  return isOfPlugin ? { id, name: id, models: {} } : undefined
}

type Patch = Partial<Pick<ProviderInfo, "source" | "key" | "options">>

/** Adds a provider, or changes an existing one. Ignored if the provider is unknown or disabled. */
function mergeProvider({ providers }: Draft, sources: Sources, id: string, { options = {}, ...patch }: Patch) {
  const known = knownProvider(sources, id)
  const record = providers.get(id) ?? (known && isEnabled(sources.config, id) && fromCataloxProvider(known))
  if (!record) return
  const source = record.source === "config" ? "config" : (patch.source ?? record.source)
  providers.set(id, { ...record, ...patch, source, options: mergeRecords(record.options, options) })
}
