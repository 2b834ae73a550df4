// Translates reasoning settings to the options of each package. Returns undefined if the package has no such option.

import type { JsonRecord } from "#common/json.ts"
import type { ProviderModel } from "#common/records/provider.ts"
import { anthropicOpus45, anthropicUsesModernAdaptiveThinking, isKimiFamily } from "#server/provider/model/family.ts"
import { type Dialect, packageOf } from "#server/provider/package.ts"
import { INCLUDE_ENCRYPTED_REASONING } from "#server/provider/request/call-options.ts"
import { anthropicAdaptiveEfforts } from "#server/provider/variant/effort.ts"

export type Target = Omit<ProviderModel, "variants">

/**
 * A missing member means that the dialect has no such option at all. A member that returns
 * `undefined` means that this particular model doesn't have it.
 */
interface ReasoningOptions {
  readonly effort?: (effort: string, target: Target) => JsonRecord | undefined
  readonly budget?: (tokens: number, target: Target) => JsonRecord | undefined
  readonly toggle?: (isOn: boolean) => JsonRecord
}

/**
 * Gives an empty object for packages without a dialect, so callers can look up a member without
 * checking for the dialect first.
 */
export function dialectOf(target: Target): ReasoningOptions {
  const { dialect } = packageOf(target)
  return dialect === undefined ? {} : dialects[dialect]
}

/**
 * Asks for a summary of the reasoning as well. Without `display`, as in the other branch of
 * `adaptiveOf`, the model's default applies.
 */
const adaptive = { type: "adaptive", display: "summarized" }

const plainEffort = (reasoningEffort: string) => ({ reasoningEffort })
const openaiEffort = (reasoningEffort: string) => ({
  reasoningEffort,
  reasoningSummary: "auto",
  include: INCLUDE_ENCRYPTED_REASONING
})
/**
 * Level and budget fill the same `thinkingConfig`, so spreading one result over the other keeps
 * only the last.
 */
const googleEffort = (thinkingLevel: string) => ({ thinkingConfig: { includeThoughts: true, thinkingLevel } })
const googleBudget = (thinkingBudget: number) => ({ thinkingConfig: { includeThoughts: true, thinkingBudget } })
const anthropicBudget = (budgetTokens: number) => ({ thinking: { type: "enabled", budgetTokens } })

/**
 * Goes by `api.id`, the name sent to the provider, whereas the entries for Copilot, the gateway
 * and SAP go by the catalogue's `id`.
 */
function anthropicEffort(effort: string, target: Target) {
  const { id } = target.api
  // The budget stays below half of the output limit: a limit of 20,000 gives 9,999, and one of
  // 64,000 would give 31,999 but is capped at 16,000. An unknown limit gives 16,000 too.
  if (anthropicOpus45(id)) return { ...anthropicBudget(opus45Budget(target)), effort }
  if (isKimiFamily(target)) return { thinking: adaptive, effort }
  // Models without adaptive efforts get the bare effort, with no `thinking` beside it.
  return anthropicAdaptiveEfforts(id) === undefined ? { effort } : { thinking: adaptiveOf(id), effort }
}

/**
 * Differs from `anthropicEffort` in that the effort is part of the reasoning configuration, not
 * next to it.
 */
function bedrockEffort(maxReasoningEffort: string, target: Target) {
  const { id } = target.api
  const config = (thinking: JsonRecord) => ({ reasoningConfig: { ...thinking, maxReasoningEffort } })
  if (anthropicAdaptiveEfforts(id) !== undefined) return config(adaptiveOf(id))
  if (anthropicOpus45(id)) return config({ type: "enabled", budgetTokens: opus45Budget(target) })
  // Other Anthropic models get no option here. Models of other makers get the effort without a
  // budget.
  return id.includes("anthropic") ? undefined : config({ type: "enabled" })
}

/** Newer Claude models return their reasoning only on request. */
const adaptiveOf = (id: string) => (anthropicUsesModernAdaptiveThinking(id) ? adaptive : { type: "adaptive" })

/** Opus 4.5 accepts an effort, but reasons only if there is also a budget. An output limit of 0 means unknown. */
const opus45Budget = ({ limit }: Target) => Math.min(16_000, Math.floor((limit.output || Infinity) / 2 - 1))

/**
 * The `Record` type makes a new dialect without an entry a compile error. The table reads the
 * helpers above while the module loads, so it has to stay below those that are constants.
 */
const dialects: Readonly<Record<Dialect, ReasoningOptions>> = {
  plain: { effort: plainEffort },
  openai: { effort: openaiEffort },
  anthropic: { effort: anthropicEffort, budget: anthropicBudget },
  google: { effort: googleEffort, budget: googleBudget },
  bedrock: {
    effort: bedrockEffort,
    budget: (budgetTokens) => ({ reasoningConfig: { type: "enabled", budgetTokens } })
  },
  openrouter: {
    effort: (effort) => ({ reasoning: { effort } }),
    budget: (max_tokens) => ({ reasoning: { max_tokens } })
  },
  alibaba: {
    // The switch and the budget are separate options, so a budget has to turn thinking on as well.
    budget: (thinkingBudget) => ({ enableThinking: true, thinkingBudget }),
    toggle: (enableThinking) => ({ enableThinking })
  },
  cohere: {
    budget: (tokenBudget) => ({ thinking: { type: "enabled", tokenBudget } }),
    toggle: (isOn) => ({ thinking: { type: isOn ? "enabled" : "disabled" } })
  },
  copilot: {
    // Gemini is ruled out first. Claude models get the effort alone, and the rest also get the
    // summary and the encrypted reasoning.
    effort(effort, { id }) {
      if (id.includes("gemini")) return undefined
      return id.includes("claude") ? plainEffort(effort) : openaiEffort(effort)
    }
  },
  gateway: {
    // The gateway passes options on in the form of the model's maker, so the ID decides whose form
    // is used.
    effort(effort, { id }) {
      if (id.includes("anthropic")) return { thinking: adaptive, effort }
      return id.includes("google") ? googleEffort(effort) : plainEffort(effort)
    },
    budget(tokens, { id }) {
      if (id.includes("anthropic")) return anthropicBudget(tokens)
      // Unlike an effort, a budget has no plain form to fall back on.
      return id.includes("google") ? googleBudget(tokens) : undefined
    }
  },
  gitlab: {
    // A model without a family matches neither prefix and so gets no option.
    effort(effort, { family = "" }) {
      if (family.startsWith("gpt")) return plainEffort(effort)
      // The effort belongs inside `thinking` here, not beside it as in `anthropicEffort`.
      return family.startsWith("claude") ? { thinking: { type: "adaptive", effort } } : undefined
    }
  },
  sap: {
    // Everything is nested in `modelParams`, and the names of the Anthropic and effort options are
    // in snake case. That is why `anthropicBudget` isn't reused below.
    effort: (effort, { id }) => ({
      modelParams: id.includes("anthropic")
        ? { thinking: adaptive, output_config: { effort } }
        : { reasoning_effort: effort }
    }),
    budget(tokens, { id }) {
      if (id.includes("anthropic")) return { modelParams: { thinking: { type: "enabled", budget_tokens: tokens } } }
      return id.includes("gemini") ? { modelParams: googleBudget(tokens) } : undefined
    }
  }
}
