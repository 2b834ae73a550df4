// The costs of a conversation. Amounts are exact decimal texts. An unconfirmed amount is null, never zero.

/** The pages cut their lists at these lengths, and the main process refuses longer ones. */
export const BILLING_LIMITS = { turns: 500, tasks: 100, messages: 500 }

export interface BillingTurn {
  /** The id of the user's message. */
  id: string
  taskIDs: readonly string[]
  /** The ids of the assistant's messages. */
  messageIDs?: readonly string[]
}

export interface SessionBill {
  sessionID: string
  total: BillingTotal
  entries: BillingEntry[]
  /** Totals by the id of the user's message. */
  turns: Record<string, BillingTotal>
}

export interface BillingAmount {
  coins: string | null
  /** Some charges are missing, or not confirmed yet. */
  incomplete: boolean
}

export interface BillingTotal extends BillingAmount {
  model: string | null
  products: string | null
}

/** A model call ("agent"), or a task in one of the products. */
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
