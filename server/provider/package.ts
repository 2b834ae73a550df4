// The provider packages that this program knows, a row for each. None is loaded before one of its models is called.

import type { JsonRecord } from "#common/json.ts"
import type { ProviderModel } from "#common/provider.ts"
import {
  chatOrResponses,
  endpointOf,
  type Factory,
  isSafeguard,
  type ModelLoader,
  selectBedrockMantleLanguageModel
} from "#server/provider/sdk/sdk.ts"
import { importModule } from "#server/runtime/import-module.ts"

interface PackageRow {
  /** What models name in `api.npm`. */
  readonly npm: string
  /** A package without it is not published. It is never installed: anybody could take its name. */
  readonly load?: () => Promise<Factory>
  readonly getModel?: ModelLoader
  /** Under which the package reads a call's settings; without one, it goes by its provider's name. */
  readonly key?: string
  /** Without one, Chat Completions or a protocol of the package's own. */
  readonly protocol?: "responses" | "messages" | "gemini" | "converse"
  /** Settings of every call. */
  readonly defaults?: JsonRecord
  /** The setting that lets the calls of one session meet in the provider's cache. */
  readonly cacheKey?: "promptCacheKey" | "prompt_cache_key"
  /** The words in which the package is told how much to think. */
  readonly dialect?: Dialect
  readonly traits?: readonly Trait[]
  /** Whether the result of a tool may hold a file of this type; else it can only be text. */
  readonly takesInResult?: (mime: string, api: ProviderModel["api"]) => boolean
}

export type Dialect =
  | "alibaba"
  | "anthropic"
  | "bedrock"
  | "cohere"
  | "copilot"
  | "gateway"
  | "gitlab"
  | "google"
  | "openai"
  | "openrouter"
  | "plain"
  | "sap"

type Trait =
  /** Takes its provider's id as its own name. The others file what they want to see again under names of their own. */
  | "named"
  /** Sends what a message holds under "openaiCompatible" as fields of that message. */
  | "extraFields"
  /** Every model of it reads cache marks, not only Claude. */
  | "cacheMarks"
  /** Built on OpenAI's Responses model: answers have item ids, and thinking comes as a summary. */
  | "responseItems"
  /** Tells reasoning models by their names, and takes our word for the others. */
  | "forceReasoning"
  /** Reaches OpenAI's own models with all that they offer: encrypted reasoning, verbosity. */
  | "allOfOpenAI"
  | "strictSchema"
  /** Passes calls on to many makers' models. */
  | "router"

const unstored = { store: false }
const anything = () => true
const isPicture = (mime: string) => mime.startsWith("image/")

const rows = {
  compatible: {
    npm: "@ai-sdk/openai-compatible",
    load: async () => (await import("@ai-sdk/openai-compatible")).createOpenAICompatible,
    dialect: "plain",
    traits: ["named", "extraFields"]
  },
  openai: {
    npm: "@ai-sdk/openai",
    load: async () => (await import("@ai-sdk/openai")).createOpenAI,
    key: "openai",
    protocol: "responses",
    defaults: unstored,
    cacheKey: "promptCacheKey",
    dialect: "openai",
    traits: ["responseItems", "forceReasoning", "allOfOpenAI", "strictSchema"],
    takesInResult: (_, { endpoint }) => endpoint !== "chat"
  },
  azure: {
    npm: "@ai-sdk/azure",
    load: async () => (await import("@ai-sdk/azure")).createAzure,
    key: "azure",
    protocol: "responses",
    defaults: unstored,
    cacheKey: "promptCacheKey",
    dialect: "openai",
    traits: ["responseItems", "forceReasoning", "strictSchema"]
  },
  copilot: {
    npm: "@ai-sdk/github-copilot",
    load: async () => (await import("#server/provider/compatible/sdk.ts")).createOpenaiCompatible,
    getModel: chatOrResponses,
    key: "copilot",
    protocol: "responses",
    defaults: unstored,
    dialect: "copilot",
    traits: ["named", "responseItems"]
  },
  anthropic: {
    npm: "@ai-sdk/anthropic",
    load: async () => (await import("@ai-sdk/anthropic")).createAnthropic,
    key: "anthropic",
    protocol: "messages",
    dialect: "anthropic",
    traits: ["cacheMarks"],
    takesInResult: anything
  },
  google: {
    npm: "@ai-sdk/google",
    load: async () => (await import("@ai-sdk/google")).createGoogle,
    key: "google",
    protocol: "gemini",
    dialect: "google",
    takesInResult: (_, { id }) => /gemini-3/i.test(id) && !/gemini-2/i.test(id)
  },
  vertex: {
    npm: "@ai-sdk/google-vertex",
    load: async () => (await import("@ai-sdk/google-vertex")).createGoogleVertex,
    key: "vertex",
    protocol: "gemini",
    dialect: "google"
  },
  vertexAnthropic: {
    npm: "@ai-sdk/google-vertex/anthropic",
    load: async () => (await import("@ai-sdk/google-vertex/anthropic")).createGoogleVertexAnthropic,
    key: "anthropic",
    protocol: "messages",
    defaults: { toolStreaming: false },
    dialect: "anthropic",
    takesInResult: anything
  },
  bedrock: {
    npm: "@ai-sdk/amazon-bedrock",
    load: async () => (await import("@ai-sdk/amazon-bedrock")).createAmazonBedrock,
    key: "bedrock",
    protocol: "converse",
    dialect: "bedrock",
    takesInResult: (mime, { id }) => isPicture(mime) && /anthropic\.|nova|llama-?4/i.test(id)
  },
  mantle: {
    npm: "@ai-sdk/amazon-bedrock/mantle",
    load: async () => (await import("@ai-sdk/amazon-bedrock/mantle")).createBedrockMantle,
    getModel: selectBedrockMantleLanguageModel,
    key: "openai",
    protocol: "responses",
    defaults: unstored,
    dialect: "openai",
    traits: ["responseItems", "forceReasoning", "allOfOpenAI"],
    takesInResult: anything
  },
  xai: {
    npm: "@ai-sdk/xai",
    load: async () => (await import("@ai-sdk/xai")).createXai,
    key: "xai",
    protocol: "responses",
    defaults: unstored,
    cacheKey: "promptCacheKey",
    dialect: "plain",
    takesInResult: isPicture
  },
  alibaba: {
    npm: "@ai-sdk/alibaba",
    load: async () => (await import("@ai-sdk/alibaba")).createAlibaba,
    key: "alibaba",
    dialect: "alibaba",
    traits: ["cacheMarks"]
  },
  cerebras: {
    npm: "@ai-sdk/cerebras",
    load: async () => (await import("@ai-sdk/cerebras")).createCerebras,
    key: "cerebras",
    cacheKey: "prompt_cache_key",
    dialect: "plain",
    traits: ["extraFields"]
  },
  cohere: {
    npm: "@ai-sdk/cohere",
    load: async () => (await import("@ai-sdk/cohere")).createCohere,
    key: "cohere",
    dialect: "cohere"
  },
  deepinfra: {
    npm: "@ai-sdk/deepinfra",
    load: async () => (await import("@ai-sdk/deepinfra")).createDeepInfra,
    key: "deepinfra",
    cacheKey: "prompt_cache_key",
    dialect: "plain",
    traits: ["extraFields"]
  },
  groq: {
    npm: "@ai-sdk/groq",
    load: async () => (await import("@ai-sdk/groq")).createGroq,
    key: "groq",
    dialect: "plain"
  },
  mistral: {
    npm: "@ai-sdk/mistral",
    load: async () => (await import("@ai-sdk/mistral")).createMistral,
    key: "mistral",
    cacheKey: "promptCacheKey",
    dialect: "plain"
  },
  perplexity: {
    npm: "@ai-sdk/perplexity",
    load: async () => (await import("@ai-sdk/perplexity")).createPerplexity,
    key: "perplexity"
  },
  togetherai: {
    npm: "@ai-sdk/togetherai",
    load: async () => (await import("@ai-sdk/togetherai")).createTogetherAI,
    key: "togetherai",
    dialect: "plain",
    traits: ["extraFields"]
  },
  vercel: {
    npm: "@ai-sdk/vercel",
    load: async () => (await import("@ai-sdk/vercel")).createVercel,
    key: "vercel",
    traits: ["extraFields"]
  },
  venice: {
    npm: "venice-ai-sdk-provider",
    load: async () => (await import("venice-ai-sdk-provider")).createVenice,
    key: "venice",
    cacheKey: "promptCacheKey",
    dialect: "plain",
    traits: ["extraFields"]
  },
  gateway: {
    npm: "@ai-sdk/gateway",
    load: async () => (await import("@ai-sdk/gateway")).createGateway,
    key: "gateway",
    defaults: { gateway: { caching: "auto" } },
    dialect: "gateway"
  },
  openrouter: {
    npm: "@openrouter/ai-sdk-provider",
    load: async () => (await import("@openrouter/ai-sdk-provider")).createOpenRouter,
    key: "openrouter",
    dialect: "openrouter",
    traits: ["router"]
  },
  llmgateway: {
    npm: "@llmgateway/ai-sdk-provider",
    // A release turns `import()` into `require`, which this package does not allow.
    load: async () => (await importModule("@llmgateway/ai-sdk-provider"))["createLLMGateway"] as Factory,
    traits: ["router"]
  },
  cloudflare: {
    npm: "ai-gateway-provider",
    load: async () => (await import("ai-gateway-provider/providers/unified")).createUnified,
    key: "openaiCompatible",
    dialect: "plain",
    traits: ["extraFields"]
  },
  gitlab: {
    npm: "gitlab-ai-provider",
    load: async () => (await import("gitlab-ai-provider")).createGitLab,
    dialect: "gitlab"
  },
  merge: { npm: "merge-gateway-ai-sdk-provider", key: "mergeGateway", dialect: "plain" },
  sap: { npm: "@pelvorin/sap-ai-provider-v2", dialect: "sap" }
} satisfies Record<string, PackageRow>

export type PackageName = keyof typeof rows
export const Package: Readonly<Record<PackageName, PackageRow>> = rows

const byIdentifier = new Map(Object.values(Package).map((row) => [row.npm, row]))

type Served = Pick<ProviderModel, "api">

/** Of a package that the user brings, nothing is known but its name. */
export const packageOf = ({ api: { npm } }: Served): PackageRow => byIdentifier.get(npm) ?? { npm }

export const isListed = (npm: string) => byIdentifier.has(npm)

export const isServedBy = ({ api }: Served, ...names: readonly PackageName[]) =>
  names.some((name) => Package[name].npm === api.npm)

export const hasTrait = (model: Served, trait: Trait) => packageOf(model).traits?.includes(trait) === true

export const speaks = (model: Served, protocol: PackageRow["protocol"]) => packageOf(model).protocol === protocol

export const sdkKey = (npm: string) => byIdentifier.get(npm)?.key

/** Whether the model may answer in Chat Completions. `options` are those of its provider. */
export function speaksChat(model: Served, options: JsonRecord) {
  if (isServedBy(model, "copilot")) return endpointOf(model) === "chat"
  if (!speaks(model, "responses")) return speaks(model, undefined)
  return model.api.endpoint === "chat" || Boolean(options["useCompletionUrls"]) || isSafeguard(model.api.id)
}
