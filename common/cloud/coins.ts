// The bookings of an account's coins.

export interface CoinHistory {
  page: number
  /** Whether each ledger could be read in full. */
  sources: Record<CoinLedger, boolean>
  /** Newest first. */
  items: CoinBooking[]
}

export type CoinLedger = "account" | "orrinford"

export interface CoinBooking {
  id: string
  ledger: CoinLedger
  /** The product that booked it. */
  source: string
  action: string
  description: string
  /** Decimal text; spending begins with "-". */
  change: string
  createdAt: string
}
