import { Schema } from "effect"
import { JsonRecord } from "#common/records/json-schema.ts"

const text = Schema.String

const Modalities = Schema.Struct({
  text: Schema.Boolean,
  audio: Schema.Boolean,
  image: Schema.Boolean,
  video: Schema.Boolean,
  pdf: Schema.Boolean
})
export type ProviderModalities = typeof Modalities.Type

/** Prices per million tokens. */
const prices = {
  input: Schema.Finite,
  output: Schema.Finite,
  cache: Schema.Struct({ read: Schema.Finite, write: Schema.Finite })
}
const ProviderCostTier = Schema.Struct({
  ...prices,
  tier: Schema.Struct({ type: Schema.Literal("context"), size: Schema.Finite })
})
export const ProviderCost = Schema.Struct({
  ...prices,
  tiers: Schema.optionalKey(Schema.Array(ProviderCostTier)),
  experimentalOver200K: Schema.optionalKey(Schema.Struct(prices))
})
export type ProviderCost = typeof ProviderCost.Type

export const ProviderModel = Schema.Struct({
  id: text,
  providerID: text,
  name: text,
  family: Schema.optionalKey(text),
  api: Schema.Struct({
    id: text,
    url: text,
    npm: text,
    endpoint: Schema.optionalKey(Schema.Literals(["chat", "responses"]))
  }),
  status: Schema.Literals(["alpha", "beta", "deprecated", "active"]),
  headers: Schema.Record(text, text),
  options: JsonRecord,
  cost: ProviderCost,
  limit: Schema.Struct({ context: Schema.Finite, input: Schema.optionalKey(Schema.Finite), output: Schema.Finite }),
  capabilities: Schema.Struct({
    temperature: Schema.Boolean,
    reasoning: Schema.Boolean,
    attachment: Schema.Boolean,
    toolcall: Schema.Boolean,
    /**
     * The service says that the model can't use tools. They are sent all the same, so that the service's refusal reaches
     * the user, but such a model is never chosen by default.
     */
    lacksTools: Schema.optionalKey(Schema.Boolean),
    input: Modalities,
    output: Modalities,
    interleaved: Schema.Union([Schema.Boolean, Schema.Struct({ field: text })])
  }),
  release_date: text,
  variants: Schema.Record(text, JsonRecord)
}).annotate({ identifier: "Model" })
export type ProviderModel = typeof ProviderModel.Type

export const ProviderInfo = Schema.Struct({
  id: text,
  name: text,
  source: Schema.Literals(["env", "config", "custom", "api"]),
  env: Schema.Array(text),
  key: Schema.optionalKey(text),
  options: JsonRecord,
  models: Schema.Record(text, ProviderModel)
}).annotate({ identifier: "Provider" })
export type ProviderInfo = typeof ProviderInfo.Type

export const ProviderList = Schema.Struct({
  all: Schema.Array(ProviderInfo),
  /** The default model of each provider, by provider id. */
  default: Schema.Record(text, text),
  connected: Schema.Array(text)
}).annotate({ identifier: "ProviderList", description: "List of providers" })
export type ProviderList = typeof ProviderList.Type

export const ConfigProviders = Schema.Struct({
  providers: Schema.Array(ProviderInfo),
  default: Schema.Record(Schema.String, Schema.String)
}).annotate({ description: "List of providers" })
export type ConfigProviders = typeof ConfigProviders.Type
