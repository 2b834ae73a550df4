// A provider's client as its package makes it, and which of its makers gives a model.

import type { LanguageModelV3, LanguageModelV4 } from "@ai-sdk/provider"
import type { JsonRecord } from "#common/json.ts"
import type { ProviderModel } from "#common/provider.ts"

/** Some packages still have the toolkit's previous interface. */
export type PackageModel = LanguageModelV4 | LanguageModelV3

export interface SDK {
  languageModel(id: string): PackageModel
  chat?(id: string): PackageModel
  responses?(id: string): PackageModel
  messages?(id: string): PackageModel
}

/** The settings are what the user wrote; each package checks its own. */
export type Factory = (settings: never) => SDK

/** `options` are the provider's, overlaid by the model's. */
export type ModelLoader = (
  sdk: SDK,
  id: string,
  options: JsonRecord,
  model: ProviderModel
) => PackageModel | Promise<PackageModel>

/** The protocol that the model's record names, else the package's usual one. */
export const byEndpoint: ModelLoader = (sdk, id, _, { api }) =>
  (api.endpoint && sdk[api.endpoint]?.(id)) ?? sdk.languageModel(id)

/** For servers that offer both of OpenAI's protocols. */
export const chatOrResponses: ModelLoader = (sdk, id, _, model) => sdk[endpointOf(model)]?.(id) ?? sdk.languageModel(id)

/** The newer GPT models are to be had in Responses only. */
export const endpointOf = ({ api: { id, endpoint } }: Pick<ProviderModel, "api">) =>
  endpoint ?? (Number(/^gpt-(\d+)/.exec(id)?.[1]) >= 5 && !id.startsWith("gpt-5-mini") ? "responses" : "chat")

export const selectBedrockMantleLanguageModel: ModelLoader = (sdk, id) =>
  (isSafeguard(id) ? sdk.chat?.(id) : sdk.responses?.(id)) ?? sdk.languageModel(id)

/** The two models that Bedrock offers in Chat Completions only. */
export const isSafeguard = (id: string) => /^openai\.gpt-oss-safeguard-1?20b$/.test(id)
