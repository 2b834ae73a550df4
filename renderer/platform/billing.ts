// What the account has been charged for a session, where there is an account.

export interface Billing {
  sessionBilling(
    sessionID: string,
    turns: readonly BillingTurn[]
  ): Promise<{ ok: true; value: BillingReport } | { ok: false; code: string }>
  /** Hears null after signing out. Answers the function that ends the subscription. */
  subscribeAccount(listener: (account: { userID: string } | null) => void): () => void
}

export interface BillingTurn {
  /** Of the user's message. */
  id: string
  taskIDs: string[]
  messageIDs: string[]
}

export interface BillingReport {
  total: BillingAmount
  /** By the id of the user's message. */
  turns: Readonly<Record<string, BillingAmount>>
}

export interface BillingAmount {
  /** Decimal text; null while nothing is known. */
  coins: string | null
  /** Some charges are not confirmed yet, or are left out. */
  incomplete: boolean
}
