// Computes the tokens and the cost of an answer, with decimal arithmetic to avoid rounding errors.

import { BigDecimal } from "effect"
import { isRecord } from "#common/json.ts"
import type { ProviderModel } from "#common/records/provider.ts"
import { EmptyTokens, type TokenUsage } from "#common/records/session.ts"
import { type Usage, visibleOutputTokens } from "#server/llm/event.ts"
import type { ProviderMetadata } from "#server/llm/tool-output.ts"

export interface StepUsage {
  readonly cost: number
  readonly tokens: TokenUsage
}

/**
 * Splits the counts into groups that don't overlap, so that no token is charged twice: cached
 * tokens are taken out of the input, and reasoning out of the output. The cost is then the sum
 * over the groups, unless the metadata already holds a usable price.
 */
export function getUsage({
  usage,
  metadata = {},
  model
}: {
  readonly usage: Usage
  readonly metadata?: ProviderMetadata
  readonly model: Pick<ProviderModel, "cost">
}): StepUsage {
  // Still contains the cached tokens. They are subtracted below, but the choice of the price needs
  // the whole size.
  const input = toCount(usage.inputTokens)
  const reasoning = toCount(usage.reasoningTokens)
  const cache = {
    read: toCount(usage.cacheReadInputTokens),
    write: toCount(usage.cacheWriteInputTokens ?? cacheWritesIn(metadata))
  }
  const tokens: TokenUsage = {
    ...(usage.totalTokens !== undefined && { total: usage.totalTokens }),
    input: toCount(input - cache.read - cache.write),
    output: visibleOutputTokens({ outputTokens: toCount(usage.outputTokens), reasoningTokens: reasoning }),
    reasoning,
    cache
  }
  // This provider reports the price itself.
  const reportedCost = metadata["copilot"]?.["totalNanoAiu"]
  // A reported zero counts as a price. A negative, infinite or non-numeric value falls through to
  // the calculation from tokens.
  if (typeof reportedCost === "number" && Number.isFinite(reportedCost) && reportedCost >= 0)
    return { cost: reportedCost / 1e11, tokens }

  // Tiers go by the size of the request, so a long request is charged at the higher tier even if
  // most of it came from the cache.
  const price = priceFor(model.cost, input)
  // Reasoning is charged at the output price, and is added back here because `tokens.output`
  // excludes it.
  const cost = BigDecimal.sumAll([
    costOf(tokens.input, price.input),
    costOf(tokens.output + reasoning, price.output),
    costOf(cache.read, price.cache.read),
    costOf(cache.write, price.cache.write)
  ])
  return { cost: BigDecimal.toNumberUnsafe(cost), tokens }
}

/** Adds the usage of a step to the totals of its session. */
export const addUsage = ({ cost = 0, tokens = EmptyTokens }: Partial<StepUsage>, step: StepUsage): StepUsage => ({
  cost: BigDecimal.toNumberUnsafe(
    BigDecimal.sum(BigDecimal.fromNumberUnsafe(cost), BigDecimal.fromNumberUnsafe(step.cost))
  ),
  tokens: {
    input: tokens.input + step.tokens.input,
    output: tokens.output + step.tokens.output,
    reasoning: tokens.reasoning + step.tokens.reasoning,
    cache: {
      read: tokens.cache.read + step.tokens.cache.read,
      write: tokens.cache.write + step.tokens.cache.write
    }
  }
})

/** Some providers report the tokens written to their cache only in their own metadata. */
const cacheWritesIn = ({ anthropic, vertex, bedrock, venice }: ProviderMetadata) =>
  anthropic?.["cacheCreationInputTokens"] ??
  vertex?.["cacheCreationInputTokens"] ??
  memberOf(bedrock?.["usage"], "cacheWriteInputTokens") ??
  memberOf(venice?.["usage"], "cacheCreationInputTokens")

/**
 * Gives undefined for anything but a record, so that the `??` chain goes on to the next provider.
 */
const memberOf = (value: unknown, name: string) => (isRecord(value) ? value[name] : undefined)

/** Providers omit counts or send invalid ones. */
function toCount(value: unknown) {
  // Null and undefined become 0, and a numeric string such as "12" counts as 12.
  const number = Number(value ?? 0)
  return Number.isFinite(number) ? Math.max(number, 0) : 0
}

/** Some models charge more for long requests. */
function priceFor({ tiers = [], experimentalOver200K, ...base }: ProviderModel["cost"], inputTokens: number) {
  // The comparison is strict, so a request of exactly a tier's size doesn't reach it. With tiers
  // of 128,000 and 200,000, a request of 250,000 reaches both, and the larger comes first.
  const reachedTiers = tiers.filter(({ tier }) => tier.size < inputTokens).toSorted((a, b) => b.tier.size - a.tier.size)
  // A reached tier wins over the price for more than 200,000 tokens. The base price remains if
  // neither applies.
  return reachedTiers[0] ?? (inputTokens > 200_000 ? experimentalOver200K : undefined) ?? base
}

/**
 * 1 × 10⁻⁶ as an exact decimal, because prices are per million tokens.
 */
const perMillion = BigDecimal.make(1n, 6)

/**
 * A missing or invalid price counts as zero.
 */
const costOf = (tokens: number, price: number) =>
  BigDecimal.multiplyAll([BigDecimal.fromNumberUnsafe(tokens), BigDecimal.fromNumberUnsafe(toCount(price)), perMillion])
