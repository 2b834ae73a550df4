// Applies the user's configuration of a provider to its record from the catalogue.

import type { ConfigInfo } from "#common/config/config.ts"
import type { ProviderInfo } from "#common/provider.ts"
import { mergeRecords } from "#server/llm/merge.ts"
import {
  type FeedModel,
  type FeedProvider,
  fromCataloxModel,
  fromCataloxProvider
} from "#server/provider/catalox/record.ts"
import { canReadImages, hasReasoningEffort } from "#server/provider/model/family.ts"
import { Package } from "#server/provider/package.ts"
import { withConfigured } from "#server/provider/variant/variant.ts"

type Entry = NonNullable<ConfigInfo["provider"]>[string]

export function configuredProvider(known: FeedProvider, { models = {}, options = {}, ...entry }: Entry): ProviderInfo {
  const record = { ...known, ...entry, id: known.id }
  const provider = fromCataloxProvider(record)
  const configured = Object.entries(models).map(([id, given]) => {
    const { id: named = id, options = {}, headers = {}, variants, ...settings } = given
    // A mode such as "x-fast" has its own options and prices, but its API id is that of the base model.
    const listed = Object.hasOwn(provider.models, named) ? provider.models[named] : undefined
    const apiID = listed?.api.id ?? named
    const { attachment = canReadImages(apiID), provider: { npm = record.npm } = {} } = settings
    const base = (listed && known.models[apiID]) ?? {
      ...unknownModel(id, attachment ? [...text, ...fileModalities(npm)] : text),
      reasoning: npm === Package.openai.npm && hasReasoningEffort(apiID)
    }
    const model = fromCataloxModel(record, mergeRecords(base, settings, { id: apiID }) as unknown as FeedModel)
    const own = {
      id,
      name: settings.name ?? listed?.name ?? id,
      cost: settings.cost === undefined && listed !== undefined ? listed.cost : model.cost,
      options: mergeRecords(listed?.options ?? {}, options),
      headers: { ...listed?.headers, ...headers },
      variants: withConfigured(model.variants, variants)
    }
    return [id, { ...model, ...own }] as const
  })
  return { ...provider, source: "config", options, models: { ...provider.models, ...Object.fromEntries(configured) } }
}

export const packagesNamedIn = ({ npm, models = {} }: Entry) =>
  [npm, ...Object.values(models).map(({ provider }) => provider?.npm)].filter((name) => name !== undefined)

const text = ["text"]
/** OpenAI, Anthropic and Google also accept PDFs, each in its own protocol. */
const fileModalities = (npm: string | undefined) =>
  [Package.openai, Package.anthropic, Package.google].some((own) => own.npm === npm) ? ["image", "pdf"] : ["image"]

/** Defaults for a model that isn't in the catalogue. An output limit of 0 leaves the limit to the provider. */
const unknownModel = (name: string, input: readonly string[]): Omit<FeedModel, "id"> => ({
  name,
  limit: { context: 128_000, output: 0 },
  modalities: { input, output: text }
})
