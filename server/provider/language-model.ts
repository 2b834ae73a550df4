// The clients that speak to the providers. Their packages are loaded when a model is first called.

import type { LanguageModelV4 } from "@ai-sdk/provider"
import { type ProviderInfo, type ProviderModel } from "#common/provider.ts"
import { limitedFetch } from "#server/provider/http.ts"
import { isServedBy, Package, speaksChat } from "#server/provider/package.ts"
import { Hash } from "#server/runtime/hash.ts"

/** A provider's client, which makes the language models. */
export interface SDK {
  readonly languageModel: (id: string) => LanguageModelV4
  readonly responses?: (id: string) => LanguageModelV4
}

const factories = new Map<string, () => Promise<(settings: any) => SDK>>([
  [Package.compatible, async () => (await import("@ai-sdk/openai-compatible")).createOpenAICompatible],
  [Package.openai, async () => (await import("@ai-sdk/openai")).createOpenAI],
  [Package.anthropic, async () => (await import("@ai-sdk/anthropic")).createAnthropic],
  [Package.google, async () => (await import("@ai-sdk/google")).createGoogle],
  [Package.copilot, async () => (await import("#server/provider/compatible/sdk.ts")).createOpenaiCompatible]
])

export const isBuiltIn = (npm: string) => factories.has(npm)

/** Where a model is found, and how we prove who we are. */
export const accessTo = (
  { id, key, options }: ProviderInfo,
  { api, headers }: ProviderModel,
  environment: NodeJS.ProcessEnv
) => {
  const baseURL = fillIn(`${options["baseURL"] || api.url}`, environment)
  if (api.npm === Package.compatible && baseURL === "") {
    throw new Error(`"options.baseURL" of the provider "${id}" is missing`)
  }
  const apiKey = options["apiKey"] || key
  return {
    ...(baseURL !== "" && { baseURL }),
    ...(typeof apiKey === "string" && { apiKey }),
    headers: { ...(options["headers"] as Readonly<Record<string, string>> | undefined), ...headers }
  }
}

/** Models with the same settings share one client, which is kept in `known`. */
export const makeLanguageModel = async (
  provider: ProviderInfo,
  model: ProviderModel,
  environment: NodeJS.ProcessEnv,
  known: Map<string, SDK>
): Promise<LanguageModelV4> => {
  const { npm } = model.api
  const load = factories.get(npm)
  if (load === undefined) {
    throw new Error(`The package "${npm}" is not part of this program. There are: ${[...factories.keys()].join(", ")}`)
  }
  const options = {
    // The other packages have names of their own, under which they file what they want to see again.
    ...(isServedBy(model, "compatible", "copilot") && { name: provider.id, includeUsage: true }),
    ...provider.options,
    ...accessTo(provider, model, environment)
  }
  const key = Hash.fast(JSON.stringify({ providerID: provider.id, npm, options }))
  const sdk = known.get(key) ?? (await load())({ ...options, fetch: limitedFetch(provider.options) })
  known.set(key, sdk)
  const responses = isServedBy(model, "copilot") && !speaksChat(model) ? sdk.responses : undefined
  return responses?.(model.api.id) ?? sdk.languageModel(model.api.id)
}

/** Replaces "${NAME}" by the environment's value, where there is one. */
const fillIn = (url: string, environment: NodeJS.ProcessEnv) =>
  url.replace(/\$\{(\w+)\}/g, (placeholder, name: string) => environment[name] ?? placeholder)
