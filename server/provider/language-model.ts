// The clients that speak to the providers. Their packages are loaded when a model is first called.

import type { LanguageModelV4 } from "@ai-sdk/provider"
import { type ProviderInfo, type ProviderModel } from "#common/provider.ts"
import { openaiCompatible } from "#server/provider/catalox-record.ts"
import { limitedFetch } from "#server/provider/http.ts"

type Factory = (settings: any) => { readonly languageModel: (id: string) => LanguageModelV4 }

const factories: Partial<Record<string, () => Promise<Factory>>> = {
  [openaiCompatible]: async () => (await import("@ai-sdk/openai-compatible")).createOpenAICompatible,
  "@ai-sdk/openai": async () => (await import("@ai-sdk/openai")).createOpenAI,
  "@ai-sdk/anthropic": async () => (await import("@ai-sdk/anthropic")).createAnthropic,
  "@ai-sdk/google": async () => (await import("@ai-sdk/google")).createGoogle
}

export const isBuiltIn = (npm: string) => Object.hasOwn(factories, npm)

/** Where a model is found, and how we prove who we are. */
export const accessTo = (
  { id, key, options }: ProviderInfo,
  { api, headers }: ProviderModel,
  environment: NodeJS.ProcessEnv
) => {
  const baseURL = fillIn(`${options["baseURL"] || api.url}`, environment)
  if (api.npm === openaiCompatible && baseURL === "") {
    throw new Error(`"options.baseURL" of the provider "${id}" is missing`)
  }
  const apiKey = options["apiKey"] || key
  return {
    ...(baseURL !== "" && { baseURL }),
    ...(typeof apiKey === "string" && { apiKey }),
    headers: { ...(options["headers"] as Readonly<Record<string, string>> | undefined), ...headers }
  }
}

export const makeLanguageModel = async (
  provider: ProviderInfo,
  model: ProviderModel,
  environment: NodeJS.ProcessEnv
): Promise<LanguageModelV4> => {
  const { id, options } = provider
  const { api } = model
  const factory = factories[api.npm]
  if (factory === undefined) {
    const known = Object.keys(factories).join(", ")
    throw new Error(`The package "${api.npm}" is not part of this program. There are: ${known}`)
  }
  const access = accessTo(provider, model, environment)
  const create = await factory()
  return create({
    ...options,
    ...access,
    fetch: limitedFetch(options),
    // The other packages have names of their own, under which they file what they want to see again.
    ...(api.npm === openaiCompatible && { name: id, includeUsage: options["includeUsage"] !== false })
  }).languageModel(api.id)
}

/** Replaces "${NAME}" by the environment's value, where there is one. */
const fillIn = (url: string, environment: NodeJS.ProcessEnv) =>
  url.replace(/\$\{(\w+)\}/g, (placeholder, name: string) => environment[name] ?? placeholder)
