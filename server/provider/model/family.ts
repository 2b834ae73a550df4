// Families and generations of models, as their names tell them.

import { type ProviderModel } from "#common/provider.ts"

export const isKimiFamily = ({ providerID, api }: Pick<ProviderModel, "providerID" | "api">) =>
  /kimi|moonshot/i.test(`${providerID} ${api.id}`) || /api\.(kimi\.com|moonshot\.(ai|cn)|moonshotai\.cn)/i.test(api.url)

export const isGemini25 = (id: string) => /gemini-2[.-]5([.-]|$)/i.test(id)

/** Generations 1 and 2. */
export const isLegacyGemini = (id: string) => /gemini-((flash|pro)-)?[12]([.-]|$)/i.test(id)

export const anthropicOpus45 = (id: string) => /opus-4[.-]5(?!\d)|4[.-]5-opus/i.test(id)

/** From Claude 4.7 on; a name that tells no version is newer than this rule. A date is no minor version. */
export const anthropicUsesModernAdaptiveThinking = (id: string) => {
  if (!/claude-/i.test(id)) return false
  const [, major, minor = "0"] = /claude-(?:[a-z]+-)?(\d+)(?:[.-](\d{1,2}))?(?:[.@-]|$)/i.exec(id) ?? []
  return major === undefined || Number(major) * 100 + Number(minor) >= 407
}

const claudeVersion = /claude-(?:([a-z]+)-)?(\d+)(?:[.-](\d{1,2}))?(?:-([a-z]+))?(?:[.@-]|$)/i

/** From Claude 5.1 on, but for its "mythos". */
export const anthropicBindsThinking = (id: string) => {
  const [, before, major, minor = "0", after] = claudeVersion.exec(id) ?? []
  if (major === undefined) return false
  const version = Number(major) * 100 + Number(minor)
  return version >= 501 && !(version === 501 && (before ?? after)?.toLowerCase() === "mythos")
}
