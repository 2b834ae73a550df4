// The client that a provider's package creates, and how to select a model's protocol from it.

import type { LanguageModelV3, LanguageModelV4 } from "@ai-sdk/provider"
import type { JsonRecord } from "#common/json.ts"
import type { ProviderModel } from "#common/records/provider.ts"

/** Some packages still use the toolkit's previous interface. */
export type PackageModel = LanguageModelV4 | LanguageModelV3

export interface SDK {
  languageModel(id: string): PackageModel
  chat?(id: string): PackageModel
  responses?(id: string): PackageModel
  messages?(id: string): PackageModel
}

/** The settings come from the user's configuration. Each package validates its own. */
export type Factory = (settings: never) => SDK

/** `options` are the provider's, merged with the model's. */
export type ModelLoader = (
  sdk: SDK,
  id: string,
  options: JsonRecord,
  model: ProviderModel
) => PackageModel | Promise<PackageModel>

/** Uses the protocol in the model's record, or the package's default. */
export const byEndpoint: ModelLoader = (sdk, id, _, { api }) =>
  (api.endpoint && sdk[api.endpoint]?.(id)) ?? sdk.languageModel(id)

/** For servers that support both of OpenAI's protocols. */
export const chatOrResponses: ModelLoader = (sdk, id, _, model) => sdk[endpointOf(model)]?.(id) ?? sdk.languageModel(id)

/** Newer GPT models are available only through the Responses protocol. */
export const endpointOf = ({ api: { id, endpoint } }: Pick<ProviderModel, "api">) =>
  endpoint ?? (Number(/^gpt-(\d+)/.exec(id)?.[1]) >= 5 && !id.startsWith("gpt-5-mini") ? "responses" : "chat")

export const selectBedrockMantleLanguageModel: ModelLoader = (sdk, id) =>
  (isSafeguard(id) ? sdk.chat?.(id) : sdk.responses?.(id)) ?? sdk.languageModel(id)

/** Bedrock offers these two models only through Chat Completions. */
export const isSafeguard = (id: string) => /^openai\.gpt-oss-safeguard-1?20b$/.test(id)
