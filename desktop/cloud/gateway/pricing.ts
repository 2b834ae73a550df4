// The price of a model, and how long the quoted price stays valid.

import type { PriceQuote } from "#common/cloud/price.ts"
import { recordOf, textOf } from "#common/json.ts"
import { isPositiveInteger } from "#desktop/cloud/answer.ts"

export type ModelPricing = PriceQuote | PromotedPricing

/** A price with a past, current or future promotion. */
interface PromotedPricing {
  /** The regular price. */
  multiplier: string
  promotion: { startsAt: number; endsAt: number; multiplier: string }
  quote: PriceQuote
}

interface ListPrice {
  coin_multiplier: number
  list_tokens_per_coin: number
}

export function modelPricing(value: unknown): ModelPricing | undefined {
  const { coin_multiplier, tokens_per_coin, list_tokens_per_coin, promotion, quoted_at } = recordOf(value)
  if (!isPositiveInteger(coin_multiplier) || !isPositiveInteger(list_tokens_per_coin)) return undefined
  if (!isPositiveInteger(tokens_per_coin)) return undefined
  const multiplierAt = (rate: number) => writingMultiplier({ coin_multiplier, list_tokens_per_coin }, rate)
  const multiplier = multiplierAt(tokens_per_coin)
  const list = multiplierAt(list_tokens_per_coin)
  const quote = { multiplier, ...(list !== multiplier && { list }) }

  const { starts_at, ends_at, tokens_per_coin: promotedRate } = recordOf(promotion)
  const startsAt = typeof starts_at === "string" ? timeOf(starts_at) : -Infinity
  const endsAt = timeOf(ends_at)
  if (!(startsAt < endsAt) || !isPositiveInteger(promotedRate)) return quote
  // Compares only times of the gateway, because this computer's clock may be wrong.
  const quotedAt = timeOf(quoted_at)
  const boundary = [startsAt, endsAt].find((time) => time > quotedAt)
  return {
    multiplier: list,
    promotion: { startsAt, endsAt, multiplier: multiplierAt(promotedRate) },
    quote: { ...quote, ...(boundary !== undefined && { validForMs: boundary - quotedAt }) }
  }
}

export const quoteOf = (pricing: ModelPricing) => ("quote" in pricing ? pricing.quote : pricing)

/**
 * Returns the price multiplier at a rate. `coin_multiplier` belongs to the list rate: if a coin buys twice as many
 * tokens, the multiplier is halved.
 */
export function writingMultiplier({ coin_multiplier, list_tokens_per_coin }: ListPrice, tokensPerCoin: number) {
  return ((coin_multiplier * list_tokens_per_coin) / tokensPerCoin).toLocaleString("en", {
    useGrouping: false,
    // Two significant digits keep a very low price from being shown as 0.
    maximumFractionDigits: 2,
    maximumSignificantDigits: 2,
    roundingPriority: "morePrecision"
  })
}

const timeOf = (value: unknown) => Date.parse(textOf(value))
