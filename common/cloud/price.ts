// What the models of the gateway cost, as multiples of the base price in decimal text.

export interface PriceQuote {
  multiplier: string
  /** The regular price, while a promotion lowers the multiplier. */
  list?: string
  /** Until a promotion begins or ends. */
  validForMs?: number
}

export interface PriceRow extends PriceQuote {
  /** The model's id, which is also its plan's mode. */
  id: string
}
