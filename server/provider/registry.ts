// Which providers and models can be used: what the catalogue knows, laid under what the user has set.

import { Schema } from "effect"
import { type AuthInfo } from "#common/auth.ts"
import { type ConfigInfo } from "#common/config/config.ts"
import { type ProviderInfo, ProviderModel } from "#common/provider.ts"
import { mergeRecords } from "#server/llm/merge-records.ts"
import { isSensitiveName, withoutSecrets } from "#server/llm/sensitive-name.ts"
import {
  type Feed,
  type FeedModel,
  type FeedProvider,
  fromCataloxModel,
  fromCataloxProvider
} from "#server/provider/catalox/record.ts"
import { isBuiltIn } from "#server/provider/language-model.ts"

export interface Sources {
  readonly feed: Feed
  readonly config: ConfigInfo
  readonly credentials: Readonly<Record<string, AuthInfo>>
  readonly environment: Readonly<Record<string, string | undefined>>
  readonly enableExperimentalModels: boolean
}

/** What the user named herself comes first, then what she gave a key for, then what the environment happens to open. */
const explicitness = ["config", "api", "env"]
/** An entry without models, which only holds a key or an address, must not keep the others from being the default. */
const rankOf = ({ source, models }: ProviderInfo) =>
  Object.keys(models).length === 0 ? explicitness.length : explicitness.indexOf(source)

export const usableProviders = (sources: Sources): Readonly<Record<string, ProviderInfo>> => {
  const { feed, config } = sources
  const providers = [...new Set([...Object.keys(config.provider ?? {}), ...Object.keys(feed)])]
    .filter((id) => config.enabled_providers?.includes(id) !== false && !config.disabled_providers?.includes(id))
    .flatMap((id) => usableProvider(id, sources) ?? [])
    .toSorted((one, other) => rankOf(one) - rankOf(other))
  return Object.fromEntries(providers.map((provider) => [provider.id, provider]))
}

const usableProvider = (id: string, sources: Sources): ProviderInfo | undefined => {
  const entry = sources.config.provider?.[id]
  const known = sources.feed[id] ?? { id, name: id, models: {} }

  const credential = sources.credentials[id]
  const stored = credential?.type === "api" ? credential.key : undefined
  const variable = (entry?.env ?? sources.feed[id]?.env)?.find(
    (name) => isSensitiveName(name) && sources.environment[name]
  )
  const key = stored ?? (variable && sources.environment[variable])
  if (entry === undefined && key === undefined) return undefined
  const provider = entry === undefined ? fromCataloxProvider(known) : configuredProvider(known, entry)

  const isOffered = ({ id: modelID, api, status }: ProviderModel) => {
    if (entry?.whitelist?.includes(modelID) === false || entry?.blacklist?.includes(modelID)) return false
    if (entry?.models?.[modelID] !== undefined) return true
    const isCurrent = status !== "deprecated" && (status !== "alpha" || sources.enableExperimentalModels)
    return isCurrent && isBuiltIn(api.npm)
  }
  const models = Object.entries(provider.models).filter(([, model]) => isOffered(model))
  if (entry === undefined && models.length === 0) return undefined
  return {
    ...provider,
    source: entry !== undefined ? "config" : stored !== undefined ? "api" : "env",
    ...(key !== undefined && { key }),
    models: Object.fromEntries(models)
  }
}

type Entry = NonNullable<ConfigInfo["provider"]>[string]

const configuredProvider = (known: FeedProvider, { models = {}, options = {}, ...entry }: Entry): ProviderInfo => {
  const record = { ...known, ...entry, id: known.id }
  const configured = Object.entries(models).map(([id, { id: apiID = id, options = {}, headers = {}, ...settings }]) => {
    const base = known.models[apiID] ?? unknownModel(id, settings.attachment === true)
    const model = fromCataloxModel(record, mergeRecords(base, settings, { id }) as unknown as FeedModel)
    return [id, { ...model, api: { ...model.api, id: apiID }, options, headers }] as const
  })
  const provider = fromCataloxProvider(record)
  return { ...provider, options, models: { ...provider.models, ...Object.fromEntries(configured) } }
}

/** What holds of a model as long as nobody says more. An output of 0 leaves that limit to the provider. */
const unknownModel = (name: string, takesFiles: boolean): Omit<FeedModel, "id"> => ({
  name,
  limit: { context: 128_000, output: 0 },
  modalities: { input: takesFiles ? ["text", "image"] : ["text"], output: ["text"] }
})

/** A copy that may leave the process: plain data, and no secret in it. */
export const toPublicInfo = ({ key: _, options, models, ...provider }: ProviderInfo): ProviderInfo => {
  const shown = Object.entries(models)
    .filter(([, model]) => isModel(model))
    .map(([id, model]) => [id, { ...model, options: publicCopy(model.options), headers: publicCopy(model.headers) }])
  return { ...provider, options: publicCopy(options), models: Object.fromEntries(shown) }
}

const isModel = Schema.is(ProviderModel)

const publicCopy = <T>(settings: T): T =>
  withoutSecrets(JSON.parse(JSON.stringify(settings, (_, value) => (typeof value === "bigint" ? `${value}` : value))))
