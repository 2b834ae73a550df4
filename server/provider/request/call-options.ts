// The default options for each family of models. In the tables, the patterns are tested against the API id in lower
// case, and the first match wins.

import type { JSONObject, SharedV4ProviderOptions } from "@ai-sdk/provider"
import { isRecord, type JsonRecord } from "#common/json.ts"
import type { ProviderModel } from "#common/records/provider.ts"
import { mergeRecords } from "#server/llm/merge.ts"
import { anthropicBindsThinking, isKimiFamily, isLegacyGemini } from "#server/provider/model/family.ts"
import { hasTrait, isServedBy, packageOf, sdkKey, usesProtocol } from "#server/provider/package.ts"

type Rows = readonly (readonly [test: RegExp, value: number | undefined])[]

/** Gemini 2.5, 3, 3.1 and 3.5 Flash, but not 3.5 Flash Lite. */
const GEMINI_MODELS_WITH_SAMPLING_DEFAULTS = /gemini-(2[.-]5|3-(flash|pro)|3[.-]1|3[.-]5-flash(?!-lite))([.-]|$)/

const temperatures: Rows = [
  [/north-mini-code/, 1],
  [/claude/, undefined],
  [GEMINI_MODELS_WITH_SAMPLING_DEFAULTS, 1],
  [/gemini/, undefined],
  [/glm-4\.[67]|minimax-m2/, 1],
  [/kimi-k2([.p]|-5|.*thinking)|thinking.*kimi-k2/, 1],
  [/kimi-k2/, 0.6]
]
const topPs: Rows = [
  [GEMINI_MODELS_WITH_SAMPLING_DEFAULTS, 0.95],
  [/gemini/, undefined],
  [/minimax-m2|kimi-k2[.p-]5|deepseek-v4-flash[-:]0731/, 0.95]
]
const topKs: Rows = [
  [/minimax-m2(\.|5|1)/, 40],
  [/minimax-m2/, 20],
  [GEMINI_MODELS_WITH_SAMPLING_DEFAULTS, 64]
]

const pick = (rows: Rows, { api }: ProviderModel) => rows.find(([test]) => test.test(api.id.toLowerCase()))?.[1]

export const temperature = (model: ProviderModel) => pick(temperatures, model)
export const topK = (model: ProviderModel) => pick(topKs, model)
export function topP(model: ProviderModel) {
  const isOriginalHost = model.providerID === "deepseek" || model.providerID.startsWith("kestrune")
  return isOriginalHost && /deepseek-v4-flash/i.test(model.api.id) ? 0.95 : pick(topPs, model)
}

interface Call {
  readonly model: ProviderModel
  readonly sessionID: string
  /** The options from the provider's configuration. */
  readonly providerOptions: JsonRecord
}

/** The options of a normal call, as opposed to `smallOptions`. */
export const options = (call: Call): JsonRecord =>
  Object.assign(
    {},
    packageOf(call.model).defaults,
    ...rules.map(([applies, settings]) => applies(call) && settings(call))
  )

export const INCLUDE_ENCRYPTED_REASONING = ["reasoning.encrypted_content"]
const summarized = { reasoningSummary: "auto", include: INCLUDE_ENCRYPTED_REASONING }

/** All matching rules apply, in order. Later ones take precedence. */
const rules: readonly (readonly [applies: (call: Call) => boolean, settings: (call: Call) => JsonRecord])[] = [
  [({ model }) => isServedBy(model, "anthropic") && !model.api.id.includes("claude"), () => ({ toolStreaming: false })],
  [({ model }) => model.providerID === "openai", () => ({ store: false })],
  [
    ({ model }) => hasTrait(model, "router"),
    ({ model: { api } }) => ({
      usage: { include: true },
      ...(/gemini/i.test(api.id) && !isLegacyGemini(api.id) && { reasoning: { effort: "high" } })
    })
  ],
  [
    ({ model: { providerID, api } }) =>
      providerID === "baseten" || (providerID === "kestrune" && ["kimi-k2-thinking", "glm-4.6"].includes(api.id)),
    () => ({ chat_template_args: { enable_thinking: true } })
  ],
  [
    ({ model }) => isServedBy(model, "compatible") && /zai|zhipuai/.test(model.providerID),
    () => ({ thinking: { type: "enabled", clear_thinking: false } })
  ],
  [({ model }) => isServedBy(model, "openai") && model.providerID === "meta", () => summarized],
  [
    ({ model }) => usesProtocol(model, "gemini") && model.capabilities.reasoning,
    ({ model }) => ({
      thinkingConfig: { includeThoughts: true, ...(!isLegacyGemini(model.api.id) && { thinkingLevel: "high" }) }
    })
  ],
  [
    ({ model }) => isServedBy(model, "anthropic") && /minimax-m3/i.test(model.api.id),
    () => ({ thinking: { type: "adaptive" } })
  ],
  [
    ({ model }) => usesProtocol(model, "messages") && isKimiFamily(model) && model.capabilities.reasoning,
    () => ({ thinking: { type: "adaptive", display: "summarized" }, effort: "high" })
  ],
  [
    ({ model }) =>
      isServedBy(model, "compatible") &&
      model.providerID === "alibaba-cn" &&
      model.capabilities.reasoning &&
      !/kimi-k2-thinking/i.test(model.api.id),
    () => ({ enable_thinking: true })
  ],
  [
    ({ model, providerOptions: { setCacheKey } }) =>
      setCacheKey === true || (setCacheKey !== false && packageOf(model).cacheKey !== undefined),
    ({ model, sessionID }) => ({ [packageOf(model).cacheKey ?? "promptCacheKey"]: sessionID })
  ],
  [(call) => isAzureChat(call) && !isGPT55OrNewer(call.model.api.id), () => ({ reasoningEffort: "medium" })],
  [
    (call) => hasGPT5Defaults(call) && !call.model.api.id.includes("gpt-5-pro"),
    ({ model }) => ({
      reasoningEffort: "medium",
      ...(hasTrait(model, "responseItems") && { reasoningSummary: "auto" }),
      ...(hasTrait(model, "allOfOpenAI") && summarized)
    })
  ],
  [
    ({ model }) =>
      hasTrait(model, "allOfOpenAI") && model.api.id.includes("gpt-5.") && !/codex|-chat/.test(model.api.id),
    () => ({ textVerbosity: "low" })
  ],
  [
    (call) =>
      hasGPT5Defaults(call) &&
      call.model.providerID.startsWith("kestrune") &&
      call.providerOptions["setCacheKey"] !== false,
    ({ sessionID }) => ({ promptCacheKey: sessionID, ...summarized })
  ]
]

const isAzureChat = ({ model, providerOptions }: Call) =>
  isServedBy(model, "azure") && Boolean(providerOptions["useCompletionUrls"])

function isGPT55OrNewer(id: string) {
  const [, major = 0, minor = 0] = /gpt-(\d+)\.(\d+)/.exec(id)?.map(Number) ?? []
  return major > 5 || (major === 5 && minor >= 5)
}

/** GPT-5 and later. */
const hasGPT5Defaults = (call: Call) => /gpt-[5-9](?!\d|-chat)/.test(call.model.api.id) && !isAzureChat(call)

/** The options for side tasks such as titles, which need little reasoning. The first variant is the lightest. */
export function smallOptions(model: ProviderModel): JsonRecord {
  const { providerID, api, variants } = model
  const [first = {}] = Object.values(variants)
  // Without a budget of tokens, Claude doesn't reason, and other models decide how much.
  const lightest = setsBudget(first) ? {} : withoutSummary(first)
  if (providerID === "openai" || isServedBy(model, "openai", "azure", "copilot", "xai"))
    return mergeRecords({ store: false }, lightest)
  if (Object.keys(lightest).length > 0) return lightest
  if (providerID === "venice") return { veniceParameters: { disableThinking: true } }
  // Gemini refuses a request not to reason.
  return isRouted(model) && api.id.includes("google") ? { reasoning: { effort: "low" } } : {}
}

/** OpenAI's package requests a summary unless this is null. */
const withoutSummary = (settings: JsonRecord) =>
  "reasoningSummary" in settings ? { ...settings, reasoningSummary: null } : settings

const setsBudget = (settings: JsonRecord): boolean =>
  Object.values(settings).some((value) => typeof value === "number" || (isRecord(value) && setsBudget(value)))

/** Also recognises the ids that the app derives if the user has entered the address or connected it twice. */
const isRouted = ({ providerID }: ProviderModel) => /^(openrouter|llmgateway)/.test(providerID)

/** Puts the settings under the key that the model's package reads. */
export function providerOptions(model: ProviderModel, settings: JsonRecord): SharedV4ProviderOptions {
  const { api, capabilities, providerID } = model
  const canReason = capabilities.reasoning || "reasoningEffort" in settings || "reasoningSummary" in settings
  const isForced = canReason && hasTrait(model, "forceReasoning")
  const packageSettings = (
    isForced ? { ...settings, forceReasoning: true } : anthropicBlockBinding(model, settings)
  ) as JSONObject
  if (isServedBy(model, "gateway")) return nestedForGateway(api.id, packageSettings)
  if (isServedBy(model, "azure")) return { openai: packageSettings, azure: packageSettings }
  const ownName = isServedBy(model, "compatible") ? providerID.replace(/\..*/s, "") : providerID
  return { [sdkKey(api.npm) ?? ownName]: packageSettings }
}

/** Vendors whose package reads another key than the name in the gateway's model ids. */
const SLUG_OVERRIDES = new Map([["amazon", "bedrock"]])

/** The gateway reads its own settings, and passes the others to the package of the vendor in the model's id. */
function nestedForGateway(id: string, { gateway, ...others }: JSONObject) {
  const gatewaySettings = gateway === undefined ? {} : { gateway: gateway as JSONObject }
  if (Object.keys(others).length === 0) return gatewaySettings
  const slug = /^([^/]+)\//.exec(id)?.[1]
  if (slug !== undefined) return { ...gatewaySettings, [SLUG_OVERRIDES.get(slug) ?? slug]: others }
  return { gateway: { ...(isRecord(gateway) && gateway), ...others } }
}

const ANTHROPIC_BLOCK_BINDING = { prefixMismatchBehavior: "drop_block" }

/**
 * Newer Claude models sign their reasoning together with the messages before it. If those have changed, the API refuses
 * the request unless this option tells it to drop the reasoning.
 */
function anthropicBlockBinding(model: ProviderModel, settings: JsonRecord): JsonRecord {
  if (!usesProtocol(model, "messages") && !isServedBy(model, "bedrock")) return settings
  const name = isServedBy(model, "bedrock") ? "reasoningConfig" : "thinking"
  const { [name]: setting, ...others } = settings
  const { blockBinding, ...thinking } = isRecord(setting) ? setting : ({ type: "adaptive" } as JsonRecord)
  if (blockBinding === false) return Object.keys(thinking).length > 0 ? { ...others, [name]: thinking } : others

  const isOn = thinking["type"] === "adaptive" || thinking["type"] === "enabled"
  if (!isOn || blockBinding !== undefined || !anthropicBindsThinking(model.api.id)) return settings
  return { ...others, [name]: { ...thinking, blockBinding: ANTHROPIC_BLOCK_BINDING } }
}
