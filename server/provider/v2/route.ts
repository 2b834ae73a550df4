// Converts the catalogue's models to those of our own client.

import { Effect, Predicate, Record, Schema, Struct } from "effect"
import type { CredentialValue, ModelV2 } from "#common/records/v2/provider.ts"
import { anthropic } from "#server/llm/facade/anthropic.ts"
import { openAICompatible } from "#server/llm/facade/openai-compatible.ts"
import { openAI } from "#server/llm/facade/openai.ts"
import type { Facade, FacadeSettings } from "#server/llm/facade/settings.ts"
import type { Model } from "#server/llm/model.ts"
import { addressInEnvironment, Package } from "#server/provider/package.ts"
import { modelFetch } from "#server/provider/request/model-fetch.ts"
import { configuredKey, resolveVariables } from "#server/provider/v2/configured-key.ts"

const modelFields = { providerID: Schema.String, modelID: Schema.String }

export class VariantUnavailableError extends Schema.TaggedError<VariantUnavailableError>()(
  "SessionRunnerModel.VariantUnavailableError",
  { ...modelFields, variant: Schema.String }
) {
  override get message() {
    return `Variant unavailable for ${this.providerID}/${this.modelID}: ${this.variant}`
  }
}

export class UnsupportedApiError extends Schema.TaggedError<UnsupportedApiError>()(
  "SessionRunnerModel.UnsupportedApiError",
  { ...modelFields, api: Schema.String }
) {
  override get message() {
    return `Unsupported API for ${this.providerID}/${this.modelID}: ${this.api}`
  }
}

/** Without a variant, or with "default", the model's own default is applied, if it has one. */
export function withVariant(model: ModelV2, variant = "default"): Effect.Effect<ModelV2, VariantUnavailableError> {
  const { request, variants, providerID, id: modelID } = model
  const id = variant === "default" ? request.variant : variant
  const chosen = variants.find((known) => known.id === id)
  if (chosen !== undefined) return Effect.succeed(withRequest(model, chosen))
  return variant === "default"
    ? Effect.succeed(model)
    : Effect.fail(new VariantUnavailableError({ providerID, modelID, variant }))
}

/** Expects that the variant has already been applied. */
export function fromCatalogModel(
  model: ModelV2,
  credential?: CredentialValue
): Effect.Effect<Model, UnsupportedApiError> {
  const { api, providerID, id: modelID } = model
  const facade = facadeOf(model)
  if (facade === undefined) {
    const name = api.type === "aisdk" ? api.package : api.type
    return Effect.fail(new UnsupportedApiError({ providerID, modelID, api: name }))
  }
  const metadata = credential?.type === "key" ? credential.metadata : undefined
  const settings = { ...defaultsOf(withRequest(model, { body: { ...metadata } })), apiKey: keyOf(model, credential) }
  return Effect.succeed(facade.configure(settings).model(api.id))
}

export const isSupported = (model: ModelV2) => facadeOf(model) !== undefined

function facadeOf({ api }: ModelV2): Facade<FacadeSettings, unknown> | undefined {
  if (api.type !== "aisdk") return undefined
  if (api.package === Package.openai.npm) return openAI
  if (api.package === Package.anthropic.npm) return anthropic
  return api.package === Package.compatible.npm && api.url !== undefined ? openAICompatible : undefined
}

/** Returns a fetch function with the timeouts from the provider's settings. */
export const fetchFor = (model: ModelV2) => modelFetch(settingsOf(model))

/** The settings for every request to the model. */
function defaultsOf(model: ModelV2): FacadeSettings {
  const { providerID, api, request, limit } = model
  const { headers, includeUsage } = settingsOf(model)
  const allHeaders = { ...(headers as ModelV2["request"]["headers"] | undefined), ...request.headers }
  return {
    provider: providerID,
    baseURL: api.url ?? (api.type === "aisdk" ? addressInEnvironment(api.package) : undefined),
    headers: Record.filter(Record.map(allHeaders, resolveVariables), Predicate.isNotUndefined),
    http: { body: Struct.omit(request.body, connectionSettings) },
    limits: { context: limit.context, output: limit.output },
    providerOptions: {
      // OpenAI stores conversations unless this is set, and they belong to the user.
      openai: { store: false },
      ...(includeUsage === false && { openaiCompatible: { includeUsage } })
    }
  }
}

/** Settings for the connection, which are not sent. In configurations without a package, they are part of the body. */
const connectionSettings = [
  ..."apiKey headers includeUsage setCacheKey enterpriseUrl".split(" "),
  ..."timeout headerTimeout chunkTimeout".split(" ")
]
const settingsOf = ({ api, request }: ModelV2) => ({
  ...api.settings,
  ...Struct.pick(request.body, connectionSettings)
})

/** The configured key takes precedence over the user's sign-in. */
const keyOf = (model: ModelV2, credential: CredentialValue | undefined) =>
  (configuredKey(model) ?? (credential?.type === "key" ? credential.key : credential?.access))?.trim()

const withRequest = (model: ModelV2, more: Partial<Pick<ModelV2["request"], "headers" | "body">>): ModelV2 => ({
  ...model,
  request: {
    ...model.request,
    headers: { ...model.request.headers, ...more.headers },
    body: { ...model.request.body, ...more.body }
  }
})
