// What each family of models wants set in a call. The tests on an api id look at its lower-case form, and the first row
// that fits decides.

import type { JSONObject, SharedV4ProviderOptions } from "@ai-sdk/provider"
import { isRecord, type JsonRecord } from "#common/json.ts"
import { type ProviderModel } from "#common/provider.ts"
import { openaiCompatible } from "#server/provider/catalox-record.ts"

/**
 * A row with the value undefined still ends the search, so an id can be left without a setting
 * even if a later row would fit it.
 */
type Rows = ReadonlyArray<readonly [test: RegExp, value: number | undefined]>

/** Gemini 2.5, 3, 3.1 and 3.5 Flash, but not its lite edition. */
const tunedGemini = /gemini-(2[.-]5|3-(flash|pro)|3[.-]1|3[.-]5-flash(?!-lite))([.-]|$)/
/**
 * Fits versions 1 and 2, also with `flash-` or `pro-` before the number: `gemini-2.5-pro` and
 * `gemini-pro-1.5` match, `gemini-3-pro` doesn't. It needs the `i` flag because the rule that uses
 * it tests the id without lower-casing it.
 */
const legacyGemini = /gemini-((flash|pro)-)?[12]([.-]|$)/i

/**
 * Narrow patterns must stand before the wide ones they overlap. `kimi-k2.5` and `kimi-k2-thinking`
 * get 1, while `kimi-k2-instruct` falls through to the last row and gets 0.6.
 */
const temperatures: Rows = [
  [/north-mini-code/, 1],
  [/claude/, undefined],
  [tunedGemini, 1],
  [/gemini/, undefined],
  [/glm-4\.[67]|minimax-m2/, 1],
  [/kimi-k2([.p]|-5|.*thinking)/, 1],
  [/kimi-k2/, 0.6]
]
const topPs: Rows = [
  [tunedGemini, 0.95],
  [/gemini/, undefined],
  [/minimax-m2|kimi-k2[.p-]5|deepseek-v4-flash[-:]0731/, 0.95]
]
/**
 * With the first two rows swapped, `minimax-m2.1` would get 20 instead of 40, because the shorter
 * pattern fits it too.
 */
const topKs: Rows = [
  [/minimax-m2(\.|5|1)/, 40],
  [/minimax-m2/, 20],
  [tunedGemini, 64]
]

/**
 * The patterns have no `i` flag and rely on the lower-casing here, so a new row must be written in
 * lower case. The result is undefined both when no row fits and when the fitting row says so.
 */
const pick = (rows: Rows, { api }: ProviderModel) => rows.find(([test]) => test.test(api.id.toLowerCase()))?.[1]

export const temperature = (model: ProviderModel) => pick(temperatures, model)
export const topK = (model: ProviderModel) => pick(topKs, model)
export const topP = (model: ProviderModel) => {
  // These providers get 0.95 for every `deepseek-v4-flash` id. Elsewhere the table decides, which
  // asks for the ending `0731` as well.
  const isHome = model.providerID === "deepseek" || model.providerID.startsWith("kestrune")
  return isHome && /deepseek-v4-flash/i.test(model.api.id) ? 0.95 : pick(topPs, model)
}

interface Call {
  readonly model: ProviderModel
  /**
   * Sent as `promptCacheKey` where a rule asks for it, so that the calls of one session share a
   * key.
   */
  readonly sessionID: string
  /** Of the provider's configuration. */
  readonly providerOptions: JsonRecord
}

/** The settings of an ordinary call. */
export const options = (call: Call): JsonRecord =>
  Object.assign({}, ...rules.map(([applies, settings]) => applies(call) && settings(call)))

/**
 * When a response isn't stored by the provider, its reasoning can only be passed back in a later
 * request if the encrypted content was included in the response.
 */
const encryptedReasoning = { include: ["reasoning.encrypted_content"] }

/** Every rule that applies adds its settings, over those of the rules before it. */
const rules: ReadonlyArray<readonly [applies: (call: Call) => boolean, settings: (call: Call) => JsonRecord]> = [
  [({ model }) => isAnthropic(model) && !model.api.id.includes("claude"), () => ({ toolStreaming: false })],
  [({ model }) => isOpenAI(model) || model.providerID === "openai", () => ({ store: false })],
  [
    ({ model: { providerID, api } }) =>
      providerID === "baseten" || (providerID === "kestrune" && ["kimi-k2-thinking", "glm-4.6"].includes(api.id)),
    () => ({ chat_template_args: { enable_thinking: true } })
  ],
  [
    ({ model }) => isCompatible(model) && /zai|zhipuai/.test(model.providerID),
    () => ({ thinking: { type: "enabled", clear_thinking: false } })
  ],
  [
    ({ model }) => isOpenAI(model) && model.providerID === "meta",
    () => ({ reasoningSummary: "auto", ...encryptedReasoning })
  ],
  [
    ({ model }) => model.api.npm === "@ai-sdk/google" && model.capabilities.reasoning,
    ({ model }) => ({
      thinkingConfig: { includeThoughts: true, ...(!legacyGemini.test(model.api.id) && { thinkingLevel: "high" }) }
    })
  ],
  [({ model }) => isAnthropic(model) && /minimax-m3/i.test(model.api.id), () => ({ thinking: { type: "adaptive" } })],
  [
    ({ model }) => isAnthropic(model) && isKimiFamily(model) && model.capabilities.reasoning,
    () => ({ thinking: { type: "adaptive", display: "summarized" }, effort: "high" })
  ],
  [
    ({ model }) =>
      isCompatible(model) &&
      model.providerID === "alibaba-cn" &&
      model.capabilities.reasoning &&
      !/kimi-k2-thinking/i.test(model.api.id),
    () => ({ enable_thinking: true })
  ],
  [
    ({ model, providerOptions: { setCacheKey } }) => setCacheKey === true || (setCacheKey !== false && isOpenAI(model)),
    ({ sessionID }) => ({ promptCacheKey: sessionID })
  ],
  [({ model }) => isGPT5(model) && !isPro(model), () => ({ reasoningEffort: "medium" })],
  [
    ({ model }) => isGPT5(model) && !isPro(model) && isOpenAI(model),
    () => ({ reasoningSummary: "auto", ...encryptedReasoning })
  ],
  [
    ({ model }) => isOpenAI(model) && model.api.id.includes("gpt-5.") && !/codex|-chat/.test(model.api.id),
    () => ({ textVerbosity: "low" })
  ],
  [
    ({ model, providerOptions: { setCacheKey } }) =>
      isGPT5(model) && model.providerID.startsWith("kestrune") && setCacheKey !== false,
    ({ sessionID }) => ({ promptCacheKey: sessionID, reasoningSummary: "auto", ...encryptedReasoning })
  ]
]

/**
 * The rules above use these tests only inside functions, which run after the module has loaded. A
 * direct use in the table would throw, because these constants are not initialised yet at that
 * point.
 */
const isOpenAI = ({ api }: ProviderModel) => api.npm === "@ai-sdk/openai"
const isAnthropic = ({ api }: ProviderModel) => api.npm === "@ai-sdk/anthropic"
const isCompatible = ({ api }: ProviderModel) => api.npm === openaiCompatible
/**
 * `gpt-5-mini` and `gpt-5.1` fit, `gpt-5-chat-latest` doesn't. Unlike the tables, this comparison
 * is case-sensitive.
 */
const isGPT5 = ({ api }: ProviderModel) => api.id.includes("gpt-5") && !api.id.includes("gpt-5-chat")
const isPro = ({ api }: ProviderModel) => api.id.includes("gpt-5-pro")
/**
 * The host name is included so that a model under a custom provider name and id is still
 * recognised. `URL.parse` returns null for an invalid URL instead of throwing, and the text
 * "undefined" that results matches nothing.
 */
const isKimiFamily = ({ providerID, api }: ProviderModel) =>
  /kimi|moonshot/i.test(`${providerID} ${api.id} ${URL.parse(api.url)?.hostname}`)

/** The settings of side work such as a title, which needs no deep thought. */
export const smallOptions = ({ providerID, api }: ProviderModel): JsonRecord => {
  if (providerID === "openai" || api.npm === "@ai-sdk/openai") return { store: false }
  const isRouted = providerID === "openrouter" || providerID === "llmgateway"
  // For example, `google/gemini-2.5-flash` at `openrouter` has its reasoning turned off.
  return isRouted && api.id.includes("google") ? { reasoning: { enabled: false } } : {}
}

const keys: Partial<Record<string, string>> = {
  "@ai-sdk/openai": "openai",
  "@ai-sdk/anthropic": "anthropic",
  "@ai-sdk/google": "google"
}

/** Files the settings under the key that the model's package reads. */
export const providerOptions = (model: ProviderModel, settings: JsonRecord): SharedV4ProviderOptions => {
  const { api, capabilities, providerID } = model
  // The presence of a reasoning setting is enough, whatever its value, so a model that isn't
  // marked as reasoning still counts if the settings ask for it.
  const thinks = capabilities.reasoning || "reasoningEffort" in settings || "reasoningSummary" in settings
  // Packages outside `keys` are filed under the provider id up to its first dot: `my.proxy`
  // becomes `my`.
  const key = keys[api.npm] ?? providerID.split(".")[0] ?? providerID
  if (isAnthropic(model)) return { [key]: anthropicBlockBinding(api.id, settings) as JSONObject }
  // `forceReasoning` makes the toolkit treat the model as a reasoning model even if it doesn't
  // know the id. It comes last, and so overrides the same key in the settings.
  return { [key]: { ...settings, ...(isOpenAI(model) && thinks && { forceReasoning: true }) } as JSONObject }
}

/** Newer Claude models tie their thinking to what stood before it, and refuse it after a change unless told to drop it. */
const anthropicBlockBinding = (id: string, settings: JsonRecord): JsonRecord => {
  const thinking = isRecord(settings["thinking"]) ? settings["thinking"] : undefined
  // False opts out, and the flag itself is not passed on. `{ type: "enabled", blockBinding: false
  // }` becomes `{ type: "enabled" }`, and a `thinking` that held nothing else is removed entirely.
  if (thinking?.["blockBinding"] === false) {
    const { blockBinding: _, ...rest } = thinking
    const { thinking: __, ...others } = settings
    return Object.keys(rest).length > 0 ? { ...others, thinking: rest } : others
  }
  // Missing thinking settings count as adaptive, so `claude-opus-5-5` gets a block binding even
  // when the caller set nothing.
  const { type, blockBinding } = thinking ?? { type: "adaptive" }
  // An explicit binding wins over the default, and a type such as `disabled` has no blocks to
  // bind.
  if (!anthropicBindsThinking(id) || blockBinding !== undefined || (type !== "adaptive" && type !== "enabled")) {
    return settings
  }
  return { ...settings, thinking: { ...thinking, type, blockBinding: { prefixMismatchBehavior: "drop_block" } } }
}

/**
 * Reads both name orders, as in `claude-opus-4-5` and `claude-3-5-sonnet`. The minor version has
 * at most two digits and must be followed by a separator or the end, so a long date suffix isn't
 * taken for one.
 */
const claudeVersion = /claude-(?:([a-z]+)-)?(\d+)(?:[.-](\d{1,2}))?(?:-([a-z]+))?(?:[.@-]|$)/i

const anthropicBindsThinking = (id: string) => {
  const [, before, major, minor = "0", after] = claudeVersion.exec(id) ?? []
  if (major === undefined) return false
  // Two digits are reserved for the minor version, which keeps the order right: 4.9 becomes 409
  // and 4.10 becomes 410.
  const version = Number(major) * 100 + Number(minor)
  // Binding starts at 5.1, which is 501. `mythos` is exempt at exactly that version, whether the
  // name stands before or after the number.
  return version >= 501 && !(version === 501 && (before ?? after)?.toLowerCase() === "mythos")
}
