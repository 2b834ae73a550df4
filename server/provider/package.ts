// The provider packages that this program knows, by the identifiers that models name in `api.npm`.

import { type ProviderModel } from "#common/provider.ts"

export const Package = {
  compatible: "@ai-sdk/openai-compatible",
  openai: "@ai-sdk/openai",
  anthropic: "@ai-sdk/anthropic",
  google: "@ai-sdk/google",
  copilot: "@ai-sdk/github-copilot",
  azure: "@ai-sdk/azure",
  bedrock: "@ai-sdk/amazon-bedrock",
  openrouter: "@openrouter/ai-sdk-provider"
} as const

export const isServedBy = ({ api }: Pick<ProviderModel, "api">, ...names: ReadonlyArray<keyof typeof Package>) =>
  names.some((name) => Package[name] === api.npm)

/** Of the two protocols that Copilot offers, the newer GPT models are to be had in Responses only. */
export const speaksChat = ({ api }: ProviderModel) => {
  if (api.npm !== Package.copilot) return api.npm === Package.compatible
  if (api.endpoint !== undefined) return api.endpoint === "chat"
  return !(Number(/^gpt-(\d+)/.exec(api.id)?.[1]) >= 5) || api.id.startsWith("gpt-5-mini")
}

/** The key under which a package reads its settings. The OpenAI-compatible one goes by its provider's name instead. */
export const sdkKey = (npm: string) => keys.get(npm)

const keys = new Map<string, string>([
  [Package.openai, "openai"],
  [Package.anthropic, "anthropic"],
  [Package.google, "google"],
  [Package.copilot, "copilot"],
  [Package.azure, "azure"],
  [Package.bedrock, "bedrock"],
  [Package.openrouter, "openrouter"]
])
