// Applies the user's configuration of a provider to its record from the catalogue.

import type { ConfigInfo } from "#common/records/config/config.ts"
import type { ProviderInfo } from "#common/records/provider.ts"
import { mergeRecords } from "#server/llm/merge.ts"
import {
  type FeedModel,
  type FeedProvider,
  fromCataloxModel,
  fromCataloxProvider
} from "#server/provider/catalox/record.ts"
import { canReadImages, hasReasoningEffort, isKnownToReadPDFs } from "#server/provider/model/family.ts"
import { Package } from "#server/provider/package.ts"
import { withConfiguredVariants } from "#server/provider/variant/variant.ts"

type Entry = NonNullable<ConfigInfo["provider"]>[string]

export function configuredProvider(known: FeedProvider, { models = {}, options = {}, ...entry }: Entry): ProviderInfo {
  const record = { ...known, ...entry, id: known.id }
  const provider = fromCataloxProvider(record)
  const configured = Object.entries(models).map(([id, modelEntry]) => {
    const { id: catalogID = id, options = {}, headers = {}, variants, ...settings } = modelEntry
    // A mode such as "x-fast" has its own options and prices, but its API id is that of the base model.
    const catalogModel = Object.hasOwn(provider.models, catalogID) ? provider.models[catalogID] : undefined
    const apiID = catalogModel?.api.id ?? catalogID
    const { attachment = canReadImages(apiID), provider: { npm = record.npm } = {} } = settings
    const readsPDFs = settings.attachment ?? isKnownToReadPDFs(apiID)
    const base = (catalogModel && known.models[apiID]) ?? {
      ...unknownModel(id, attachment ? [...text, ...fileModalities(npm, readsPDFs)] : text),
      reasoning: npm === Package.openai.npm && hasReasoningEffort(apiID)
    }
    const model = fromCataloxModel(record, mergeRecords(base, settings, { id: apiID }) as unknown as FeedModel)
    const overrides = {
      id,
      name: settings.name ?? catalogModel?.name ?? id,
      cost: settings.cost === undefined && catalogModel !== undefined ? catalogModel.cost : model.cost,
      options: mergeRecords(catalogModel?.options ?? {}, options),
      headers: { ...catalogModel?.headers, ...headers },
      variants: withConfiguredVariants(model.variants, variants)
    }
    return [id, { ...model, ...overrides }] as const
  })
  return { ...provider, source: "config", options, models: { ...provider.models, ...Object.fromEntries(configured) } }
}

export const packagesNamedIn = ({ npm, models = {} }: Entry) =>
  [npm, ...Object.values(models).map(({ provider }) => provider?.npm)].filter((name) => name !== undefined)

const text = ["text"]
/** OpenAI, Anthropic and Google also accept PDFs, each in its own protocol. */
const fileModalities = (npm: string | undefined, readsPDFs: boolean) =>
  readsPDFs && [Package.openai, Package.anthropic, Package.google].some((own) => own.npm === npm)
    ? ["image", "pdf"]
    : ["image"]

/** Defaults for a model that isn't in the catalogue. An output limit of 0 leaves the limit to the provider. */
const unknownModel = (name: string, input: readonly string[]): Omit<FeedModel, "id"> => ({
  name,
  limit: { context: 128_000, output: 0 },
  modalities: { input, output: text }
})
