// The reasoning efforts that each family of models supports, lightest first.

import { anthropicUsesModernAdaptiveThinking, isLegacyGemini } from "#server/provider/model/family.ts"

export type Efforts = readonly string[]

export const WIDELY_SUPPORTED_EFFORTS = ["low", "medium", "high"]
const OPENAI_EFFORTS = ["none", "minimal", ...WIDELY_SUPPORTED_EFFORTS, "xhigh"]
const OPENAI_GPT5_1_EFFORTS = ["none", ...WIDELY_SUPPORTED_EFFORTS]
const OPENAI_GPT5_2_PLUS_EFFORTS = [...OPENAI_GPT5_1_EFFORTS, "xhigh"]
const OPENAI_GPT5_PRO_EFFORTS = ["high"]
const OPENAI_GPT5_PRO_2_PLUS_EFFORTS = ["medium", "high", "xhigh"]
const OPENAI_GPT5_CHAT_EFFORTS = ["medium"]
const OPENAI_GPT5_CODEX_XHIGH_EFFORTS = [...WIDELY_SUPPORTED_EFFORTS, "xhigh"]
const OPENAI_GPT5_CODEX_3_PLUS_EFFORTS = ["none", ...OPENAI_GPT5_CODEX_XHIGH_EFFORTS]

const OPENAI_NONE_EFFORT_RELEASE_DATE = "2025-11-13"
const OPENAI_XHIGH_EFFORT_RELEASE_DATE = "2025-12-04"

const GPT5_FAMILY_RE = /(?:^|\/)gpt-5(?:[.-]|$)/
/** Four digits are the year of a dated version, not a minor version. */
const GPT5_VERSION_RE = /(?:^|\/)gpt-5[.-](\d{1,3})(?:[.-]|$)/
const GPT5_PRO_RE = /(?:^|\/)gpt-5[.-]?pro(?:[.-]|$)/
const GPT5_VERSIONED_PRO_RE = /(?:^|\/)gpt-5[.-]\d+[.-]pro(?:[.-]|$)/

export function openaiReasoningEfforts(name: string, releaseDate: string): Efforts {
  const id = name.toLowerCase()
  if (id.includes("deep-research")) return ["medium"]
  return (
    gpt5Efforts(id) ?? [
      ...(releaseDate >= OPENAI_NONE_EFFORT_RELEASE_DATE ? ["none"] : []),
      ...(GPT5_FAMILY_RE.test(id) ? ["minimal"] : []),
      ...WIDELY_SUPPORTED_EFFORTS,
      ...(releaseDate >= OPENAI_XHIGH_EFFORT_RELEASE_DATE ? ["xhigh"] : [])
    ]
  )
}

/** For servers that accept every effort and use the nearest one that the model supports. */
export const openaiCompatibleReasoningEfforts = (id: string): Efforts => gpt5Efforts(id.toLowerCase()) ?? OPENAI_EFFORTS

/** Returns undefined for the original GPT-5 and for other families. */
function gpt5Efforts(id: string): Efforts | undefined {
  if (GPT5_PRO_RE.test(id)) return OPENAI_GPT5_PRO_EFFORTS
  if (!GPT5_FAMILY_RE.test(id)) return undefined
  const minor = Number(GPT5_VERSION_RE.exec(id)?.[1] ?? 0)
  if (id.includes("-chat")) return OPENAI_GPT5_CHAT_EFFORTS
  if (id.includes("codex")) {
    if (minor >= 3) return OPENAI_GPT5_CODEX_3_PLUS_EFFORTS
    return minor === 2 || id.includes("codex-max") ? OPENAI_GPT5_CODEX_XHIGH_EFFORTS : WIDELY_SUPPORTED_EFFORTS
  }
  if (GPT5_VERSIONED_PRO_RE.test(id)) return OPENAI_GPT5_PRO_2_PLUS_EFFORTS
  if (minor === 0) return undefined
  return minor === 1 ? OPENAI_GPT5_1_EFFORTS : OPENAI_GPT5_2_PLUS_EFFORTS
}

/** Returns undefined for Claude models that support only a budget. */
export function anthropicAdaptiveEfforts(id: string): Efforts | undefined {
  if (anthropicUsesModernAdaptiveThinking(id)) return [...WIDELY_SUPPORTED_EFFORTS, "xhigh", "max"]
  return /(opus|sonnet)-4[.-]6|4[.-]6-(opus|sonnet)/.test(id) ? [...WIDELY_SUPPORTED_EFFORTS, "max"] : undefined
}

export function googleThinkingLevelEfforts(name: string): Efforts {
  const id = name.toLowerCase()
  if (id.includes("gemma")) return ["minimal", "high"]
  if (isLegacyGemini(id)) return ["low", "high"]
  if (id.includes("flash-image")) return ["minimal", "high"]
  if (id.includes("pro-image")) return ["high"]
  return id.includes("flash") ? ["minimal", ...WIDELY_SUPPORTED_EFFORTS] : WIDELY_SUPPORTED_EFFORTS
}

/** The maximum budget of Gemini 2.5, in tokens. */
export const googleThinkingBudgetMax = (id: string) => (/pro/i.test(id) ? 32_768 : 24_576)
