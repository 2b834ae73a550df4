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

const imageModels = [
  /(^|[/.])(chatgpt-4o|gpt-(4o|4\.1|[5-9])|o[134](-(?!mini|preview)|$)|o4-mini|claude-(?!2|instant)|gemini-\d|grok-4)/i,
  /gemma-?3(?!.*\b(270m|1b))|glm-[\d.]+v|kimi-k2[.p]5|qwen3\.5|doubao-seed-\d/i,
  /vl(?![a-z])|vision|omni|multimodal|llava|pixtral|qvq/i
]

/** Contains only names that certainly support images: a refused image would stay in the conversation and break it. */
export const canReadImages = (id: string) => imageModels.some((names) => names.test(id))

/** OpenAI models with a configurable reasoning effort. */
export const hasReasoningEffort = (id: string) => /^(gpt-[5-9](?!.*-(chat|search))|o[134]|codex)/i.test(id)
