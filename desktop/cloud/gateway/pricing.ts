// The price of a model, and how long a quote of it holds.

import type { PriceQuote } from "#common/cloud/price.ts"
import { isPositiveInteger, recordOf, textOf } from "#desktop/cloud/answer.ts"

export type ModelPricing = PriceQuote | PromotedPricing

/** With a promotion that is past, running or coming. */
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
  const at = (rate: number) => writingMultiplier({ coin_multiplier, list_tokens_per_coin }, rate)
  const [multiplier, list] = [at(tokens_per_coin), at(list_tokens_per_coin)]
  const quote = { multiplier, ...(list !== multiplier && { list }) }

  const { starts_at, ends_at, tokens_per_coin: promotedRate } = recordOf(promotion)
  const [startsAt, endsAt] = [typeof starts_at === "string" ? timeOf(starts_at) : -Infinity, timeOf(ends_at)]
  if (!(startsAt < endsAt) || !isPositiveInteger(promotedRate)) return quote
  // By the gateway's clock alone: this computer's may be wrong.
  const quotedAt = timeOf(quoted_at)
  const boundary = [startsAt, endsAt].find((time) => time > quotedAt)
  return {
    multiplier: list,
    promotion: { startsAt, endsAt, multiplier: at(promotedRate) },
    quote: { ...quote, ...(boundary !== undefined && { validForMs: boundary - quotedAt }) }
  }
}

export const quoteOf = (pricing: ModelPricing) => ("quote" in pricing ? pricing.quote : pricing)

/** The row's multiplier is that of its list rate; where a coin buys twice the tokens, it is half. */
export function writingMultiplier({ coin_multiplier, list_tokens_per_coin }: ListPrice, tokensPerCoin: number) {
  return ((coin_multiplier * list_tokens_per_coin) / tokensPerCoin).toLocaleString("en", {
    useGrouping: false,
    // A very low price must not read as free.
    maximumFractionDigits: 2,
    maximumSignificantDigits: 2,
    roundingPriority: "morePrecision"
  })
}

const timeOf = (value: unknown) => Date.parse(textOf(value) ?? "")
