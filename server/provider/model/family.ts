// Recognises families and generations of models by their names.

import type { ProviderModel } from "#common/records/provider.ts"

export const isKimiFamily = ({ providerID, api }: Pick<ProviderModel, "providerID" | "api">) =>
  /kimi|moonshot/i.test(`${providerID} ${api.id}`) || /api\.(kimi\.com|moonshot\.(ai|cn)|moonshotai\.cn)/i.test(api.url)

export const isGemini25 = (id: string) => /gemini-2[.-]5([.-]|$)/i.test(id)

/** Generations 1 and 2. */
export const isLegacyGemini = (id: string) => /gemini-((flash|pro)-)?[12]([.-]|$)/i.test(id)

export const anthropicOpus45 = (id: string) => /opus-4[.-]5(?!\d)|4[.-]5-opus/i.test(id)

/**
 * Claude 4.7 and later. A name without a version counts as newer. A date after the major version is not a minor
 * version.
 */
export function anthropicUsesModernAdaptiveThinking(id: string) {
  if (!/claude-/i.test(id)) return false
  const [, major, minor = "0"] = /claude-(?:[a-z]+-)?(\d+)(?:[.-](\d{1,2}))?(?:[.@-]|$)/i.exec(id) ?? []
  return major === undefined || Number(major) * 100 + Number(minor) >= 407
}

const claudeVersion = /claude-(?:([a-z]+)-)?(\d+)(?:[.-](\d{1,2}))?(?:-([a-z]+))?(?:[.@-]|$)/i

/** Claude 5.1 and later, except for Claude 5.1 "mythos". */
export function anthropicBindsThinking(id: string) {
  const [, before, major, minor = "0", after] = claudeVersion.exec(id) ?? []
  if (major === undefined) return false
  const version = Number(major) * 100 + Number(minor)
  return version >= 501 && !(version === 501 && (before ?? after)?.toLowerCase() === "mythos")
}

const visionEdition = /vl(?![a-z])|vision|omni|multimodal|llava|pixtral|qvq/i

/**
 * Only generations that are complete, so that no later model can have such a name. Qwen's names without a number are
 * those of its text models.
 */
const textModels = [
  /gpt-(3|4(?![\w.]|-turbo)|oss([:-](\d+b|latest|safeguard)|$))|(^|[/.])o(1-(mini|preview)|3-mini)|claude-(2|instant)/i,
  /deepseek-(chat|coder|llm|math|prover|r1|reasoner|v[23]|v4(?![.p]\d))/i,
  /glm-(z1|4([.p-][5-7])?|5([.p-][12])?)(?![\dv]|[.p-]\d(?![\db]))|kimi-k2(?![.p-]?\d(?!\d))|moonshot-v1|minimax-m[12]/i,
  /qwen-?(1[.p]5|2([.p]5)?|3)(?![.p]?\d)|qwen-(coder|flash|long|max|plus|turbo)|qwq|llama-?[23]|mixtral|mistral(:|-(7b|nemo|large-instruct))|gemma-?(2|3.*\b(270m|1b))/i
]

/**
 * Assumes that a model can, unless its name says that it can't. If that is wrong, the service refuses the picture, and
 * the request is repeated without it. Some gateways drop pictures without a word, so text models have to be known.
 */
export const canReadImages = (id: string) => visionEdition.test(id) || !textModels.some((names) => names.test(id))

/** OpenAI's, Anthropic's and Google's own models. Others get the text of a PDF, which no service can drop. */
export const isKnownToReadPDFs = (id: string) => /(^|[/.])(chatgpt|gpt-(?!oss)|o\d|claude|gemini)/i.test(id)

/** OpenAI models with a configurable reasoning effort. */
export const hasReasoningEffort = (id: string) => /^(gpt-[5-9](?!.*-(chat|search))|o[134]|codex)/i.test(id)
