// The history of an account's coins.

export interface CoinHistory {
  page: number
  /** Whether each ledger could be read completely. */
  sources: Record<CoinLedger, boolean>
  /** Newest first. */
  items: CoinBooking[]
}

export type CoinLedger = "account" | "orrinford"

export interface CoinBooking {
  id: string
  ledger: CoinLedger
  /** The product that has made the booking. */
  source: string
  action: string
  description: string
  /** A decimal text. Spending begins with "-". */
  change: string
  createdAt: string
}
