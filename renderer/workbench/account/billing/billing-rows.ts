// Converts the account's transactions and a session's charges to rows of the same list.

import type { BillingEntry } from "#common/cloud/billing.ts"
import type { CoinBooking } from "#common/cloud/coins.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"

export interface BillingRow {
  title: string
  description: string
  amount: string
  /**
   * Decides the colour class; charges and changes of zero have none.
   */
  direction?: "debit" | "credit" | undefined
  /** ISO date-time. */
  time: string | undefined
}

export type LedgerGroup = (typeof LEDGER_GROUPS)[number]

/**
 * The filter buttons appear in this order, and each id is also the end of a text key.
 */
export const LEDGER_GROUPS = ["all", "quorvel", "lambrek", "orrinford"] as const

/**
 * Each name is both a field of the entry and the end of a text key; the order is that of the
 * description.
 */
const DETAILS = ["inputTokens", "outputTokens", "cachedTokens", "textCoins", "imageCoins", "refundedCoins"] as const

/**
 * The ledger or the source can make a booking Orrinford's; "quorvel" takes what neither other
 * product claims. So "LaTeX 编辑" in the account ledger is in "all" and "lambrek".
 */
export function isInGroup({ ledger, source }: Pick<CoinBooking, "ledger" | "source">, group: LedgerGroup) {
  const orrinford = ledger === "orrinford" || source.includes("Orrinford")
  const lambrek = ledger === "account" && /lambrek|写作|latex/i.test(source)
  return { all: true, orrinford, lambrek, quorvel: !orrinford && !lambrek }[group]
}

export const bookingRow = (item: CoinBooking, t: Translator["t"]): BillingRow => ({
  title: item.source,
  description: item.description || item.action || t("quorvel.billing.change"),
  amount: item.change,
  direction: directionOf(item.change),
  time: item.createdAt
})

export function chargeRow(entry: BillingEntry, t: Translator["t"], locale: string): BillingRow {
  const details = DETAILS.flatMap((name) => {
    const amount = entry[name]
    // Leaves out missing and zero amounts, including the string "0".
    return amount && Number(amount)
      ? t(`quorvel.billing.detail.${name}`, { amount: amount.toLocaleString(locale) })
      : []
  })
  // Without coins the charge counts as unconfirmed; an incomplete one is marked "≥" as a lower
  // bound.
  const coins = entry.coins && t("quorvel.billing.coins", { amount: entry.coins })
  return {
    title: entry.model ?? t(`quorvel.billing.kind.${entry.kind}`),
    description: details.join(" · "),
    amount: coins ? `${entry.incomplete ? "≥ " : ""}${coins}` : t("quorvel.billing.unconfirmed"),
    time: entry.createdAt
  }
}

/** Returns the beginning of a long description, and undefined for a short one. */
export function excerptOf(description: string) {
  if (description.length <= 72) return undefined
  // The length counts UTF-16 units, so the cut can split a pair; a leading half at the end is
  // removed.
  return `${description.slice(0, 50).replace(/[\uD800-\uDBFF]$/, "")}…`
}

/**
 * Works on the amount's text: "-1" is a debit, "5" a credit, "0.00" neither.
 */
function directionOf(change: string) {
  if (Number(change) === 0) return undefined
  return change.startsWith("-") ? "debit" : "credit"
}
