// What a conversation has cost. Amounts are exact decimal texts; one that is not confirmed is null, never zero.

export interface BillingTurn {
  /** Of the user's message. */
  id: string
  taskIDs: readonly string[]
  /** Of the assistant's messages. */
  messageIDs?: readonly string[]
}

export interface SessionBill {
  sessionID: string
  total: BillingTotal
  entries: BillingEntry[]
  /** By the id of the user's message. */
  turns: Record<string, BillingTotal>
}

export interface BillingAmount {
  coins: string | null
  /** Some charges are not confirmed yet, or are left out. */
  incomplete: boolean
}

export interface BillingTotal extends BillingAmount {
  model: string | null
  products: string | null
}

/** One model call ("agent"), or one task that ran in a product. */
export interface BillingEntry extends BillingAmount {
  kind: "agent" | "writing" | "latex" | "orrinford"
  id: string
  refundedCoins?: string
  textCoins?: string
  imageCoins?: string
  model?: string
  mode?: string
  capability?: "text" | "vision"
  sourceVerified?: boolean
  turnID?: string
  createdAt?: string
  inputTokens?: number
  outputTokens?: number
  cachedTokens?: number
}
