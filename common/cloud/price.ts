// The prices of the gateway's models. A price is a decimal text, a multiple of the base price.

export interface PriceQuote {
  multiplier: string
  /** The regular price, if a promotion has lowered the multiplier. */
  list?: string
  /** The time until a promotion begins or ends. */
  validForMs?: number
}

export interface PriceRow extends PriceQuote {
  /** The id of the model, which is also the mode of its plan. */
  id: string
}
