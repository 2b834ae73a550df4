// Parses the records of the catalogue, and converts them to the server's own provider and model records.

import { Option, Schema } from "effect"
import { isRecord, type JsonRecord } from "#common/json.ts"
import type { ProviderCost, ProviderInfo, ProviderModalities, ProviderModel } from "#common/records/provider.ts"
import { isServedBy, Package } from "#server/provider/package.ts"
import type { Target } from "#server/provider/variant/dialect.ts"
import { reasoningVariants, variants } from "#server/provider/variant/variant.ts"

const text = Schema.String
const number = Schema.Finite
/**
 * The key may be absent, but null is not accepted: a model with `"reasoning": null` fails to
 * decode.
 */
const flag = Schema.optionalKey(Schema.Boolean)
const optional = Schema.optionalKey

/**
 * Shared by the base price, the tiers and the price over 200k, so a new kind of price is accepted
 * in all three. `pricesOf` has to be extended along with it.
 */
const prices = {
  input: optional(number),
  output: optional(number),
  cache_read: optional(number),
  cache_write: optional(number)
}
const FeedCost = Schema.Struct({
  ...prices,
  tiers: optional(
    Schema.Array(Schema.Struct({ ...prices, tier: Schema.Struct({ type: Schema.Literal("context"), size: number }) }))
  ),
  context_over_200k: optional(Schema.Struct(prices))
})
export type FeedCost = typeof FeedCost.Type

const FeedMode = Schema.Struct({
  cost: optional(FeedCost),
  provider: optional(
    Schema.Struct({
      body: optional(Schema.Record(text, Schema.Unknown)),
      headers: optional(Schema.Record(text, text))
    })
  )
})

/**
 * Only the id, the name and the context and output limits are required. A `status` or `endpoint`
 * outside its list invalidates the whole model, whereas `reasoning_options` accepts any entries
 * and leaves their reading to the variants.
 */
export const FeedModel = Schema.Struct({
  id: text,
  name: text,
  family: optional(text),
  release_date: optional(text),
  attachment: flag,
  reasoning: flag,
  temperature: flag,
  tool_call: flag,
  reasoning_options: optional(Schema.Array(Schema.Unknown)),
  interleaved: optional(Schema.Union([Schema.Boolean, text, Schema.Struct({ field: text })])),
  cost: optional(FeedCost),
  limit: Schema.Struct({ context: number, input: optional(number), output: number }),
  modalities: optional(Schema.Struct({ input: optional(Schema.Array(text)), output: optional(Schema.Array(text)) })),
  experimental: optional(Schema.Struct({ modes: optional(Schema.Record(text, FeedMode)) })),
  status: optional(Schema.Literals(["alpha", "beta", "deprecated", "active"])),
  provider: optional(
    Schema.Struct({
      npm: optional(text),
      api: optional(text),
      endpoint: optional(Schema.Literals(["chat", "responses"]))
    })
  )
})
export type FeedModel = typeof FeedModel.Type

const providerFields = {
  id: text,
  name: text,
  env: optional(Schema.Array(text)),
  api: optional(text),
  npm: optional(text)
}
/**
 * The models stay unknown at this stage. If they were decoded here, one invalid model would
 * discard the whole provider.
 */
const FeedProvider = Schema.Struct({ ...providerFields, models: Schema.Record(text, Schema.Unknown) })
/**
 * The shape after `readFeed` has decoded each model separately.
 */
export type FeedProvider = Omit<typeof FeedProvider.Type, "models"> & {
  readonly models: Readonly<Record<string, FeedModel>>
}
export type Feed = Readonly<Record<string, FeedProvider>>

const decodeProvider = Schema.decodeUnknownOption(FeedProvider)
const decodeModel = Schema.decodeUnknownOption(FeedModel)

/** Parses the catalogue. Invalid records are skipped. */
export function readFeed(json: string): Feed {
  const feed: unknown = JSON.parse(json)
  // Apart from text that isn't JSON, this is the only input refused as a whole. The service relies
  // on the throw to keep such a response out of its cache. An empty object passes, and gives an
  // empty catalogue.
  if (!isRecord(feed)) throw new Error("The model catalogue is no JSON object")
  return decodeEntries(feed, (value) =>
    Option.map(decodeProvider(value), (provider) => ({
      ...provider,
      models: decodeEntries(provider.models, decodeModel)
    }))
  )
}

/**
 * A failed decoding becomes an empty array, which `flatMap` drops. The key of the record is kept,
 * even if it differs from the `id` inside the value.
 */
const decodeEntries = <A>(record: JsonRecord, read: (value: unknown) => Option.Option<A>): Record<string, A> =>
  Object.fromEntries(
    Object.entries(record).flatMap(([key, value]) => Option.toArray(read(value)).map((known) => [key, known]))
  )

export const fromCataloxProvider = (provider: FeedProvider): ProviderInfo => ({
  id: provider.id,
  name: provider.name,
  source: "custom",
  env: provider.env ?? [],
  options: {},
  models: Object.fromEntries(
    Object.entries(provider.models).flatMap(([id, model]) => {
      // The base model is filed under its key in the feed, but its modes under their own ids.
      const base = fromCataloxModel(provider, model)
      // A model `m` with a mode `fast` yields `m` and `m-fast`. The mode copies the base record,
      // so its `api.id` remains `m`, which is still the name for requests. If two entries end up
      // with the same key, the later one wins.
      return [[id, base] as const, ...modesOf(base, model).map((mode) => [mode.id, mode] as const)]
    })
  )
})

export function fromCataloxModel(provider: Omit<FeedProvider, "models">, model: FeedModel): ProviderModel {
  const record = withoutVariants(provider, model)
  // The variants are derived from the otherwise finished record, hence the two steps. The general
  // variants are used only if the model's own reasoning options yield none.
  return { ...record, variants: reasoningVariants(model.reasoning_options, record) ?? variants(record) }
}

/**
 * What the model says about URL and package goes before what its provider says, and the compatible
 * package is the last resort. Capabilities that aren't mentioned count as missing, except tool
 * calls, which are assumed to work.
 */
const withoutVariants = (provider: Omit<FeedProvider, "models">, model: FeedModel): Target => ({
  id: model.id,
  providerID: provider.id,
  name: model.name,
  ...(model.family !== undefined && { family: model.family }),
  api: {
    id: model.id,
    url: model.provider?.api ?? provider.api ?? "",
    npm: cloudflareGatewayNpm(provider.id, model.id) ?? model.provider?.npm ?? provider.npm ?? Package.compatible.npm,
    ...(model.provider?.endpoint !== undefined && { endpoint: model.provider.endpoint })
  },
  status: model.status ?? "active",
  headers: {},
  options: {},
  cost: cost(model.cost),
  limit: model.limit,
  capabilities: {
    temperature: model.temperature ?? false,
    reasoning: model.reasoning ?? false,
    attachment: model.attachment ?? false,
    toolcall: model.tool_call ?? true,
    input: modalities(model.modalities?.input),
    output: modalities(model.modalities?.output),
    interleaved: typeof model.interleaved === "string" ? { field: model.interleaved } : (model.interleaved ?? false)
  },
  release_date: model.release_date ?? ""
})

/** This gateway passes on the original protocols of OpenAI and Anthropic. */
function cloudflareGatewayNpm(providerID: string, modelID: string) {
  // Undefined leaves the choice to the package named by the model or provider. At this gateway,
  // `openai/gpt-5` takes the OpenAI package whatever the catalogue names.
  if (providerID !== "cloudflare-ai-gateway") return undefined
  if (modelID.startsWith("openai/")) return Package.openai.npm
  return modelID.startsWith("anthropic/") ? Package.anthropic.npm : undefined
}

/** Each mode of a model, such as a faster one, becomes a separate model. */
const modesOf = (base: ProviderModel, model: FeedModel): readonly ProviderModel[] =>
  Object.entries(model.experimental?.modes ?? {}).map(([name, { cost: prices, provider }]) => ({
    ...base,
    id: `${model.id}-${name}`,
    name: modeName(model, name),
    cost: prices === undefined ? base.cost : { ...base.cost, ...cost(prices) },
    headers: provider?.headers ?? base.headers,
    options: provider?.body === undefined ? base.options : modeOptions(base, provider.body)
  }))

/**
 * `fast` for a model named `Example` gives `Example Fast`.
 */
export const modeName = ({ name }: Pick<FeedModel, "name">, mode: string) =>
  `${name} ${mode.charAt(0).toUpperCase()}${mode.slice(1)}`

/** Converts the request fields of a mode to the toolkit's option names. */
const modeOptions = (model: ProviderModel, body: JsonRecord): JsonRecord =>
  Object.fromEntries(
    Object.entries(body).map(([name, value]) => {
      // For a model served by OpenAI, `{ reasoning: { mode: "x" } }` becomes `reasoningMode: "x"`,
      // and other fields inside `reasoning` are dropped. Without a text as mode, the field is
      // treated like the rest.
      const mode = name === "reasoning" && isRecord(value) ? value["mode"] : undefined
      if (typeof mode === "string" && isServedBy(model, "openai")) return ["reasoningMode", mode]
      // `service_tier` becomes `serviceTier`. Only the top-level name changes, and keys nested in
      // the value stay as they are.
      return [name.replace(/_([a-z])/g, (_, letter: string) => letter.toUpperCase()), value]
    })
  )

/**
 * A model without prices gets zeros throughout. The optional keys are left out rather than set to
 * undefined, so when a mode's cost is spread over that of its base model, the base tiers remain
 * unless the mode has its own. The plain prices are always replaced, with 0 for those the mode
 * doesn't name.
 */
const cost = ({ tiers, context_over_200k: over200K, ...base }: FeedCost = {}): ProviderCost => ({
  ...pricesOf(base),
  ...(tiers !== undefined && { tiers: tiers.map(({ tier, ...prices }) => ({ ...pricesOf(prices), tier })) }),
  ...(over200K !== undefined && { experimentalOver200K: pricesOf(over200K) })
})

/**
 * Picks out the four prices by name, so that other keys of the argument, such as `tiers`, don't
 * reach the result.
 */
export const pricesOf = ({ input = 0, output = 0, cache_read = 0, cache_write = 0 }: FeedCost) => ({
  input,
  output,
  cache: { read: cache_read, write: cache_write }
})

/**
 * Names outside these five are ignored, and without a list every modality is false, text included.
 */
const modalities = (named: readonly string[] = []): ProviderModalities => ({
  text: named.includes("text"),
  audio: named.includes("audio"),
  image: named.includes("image"),
  video: named.includes("video"),
  pdf: named.includes("pdf")
})
