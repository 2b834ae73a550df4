// Coins as whole numbers of 10^-18, so that sums are exact.

const DIGITS = 18
const COIN = 10n ** BigInt(DIGITS)

/** Nothing for what is no charge or refund: another type, a negative number, or one with too many decimals. */
export function parseAmount(value: unknown) {
  if (typeof value !== "string" && typeof value !== "number") return undefined
  // Small numbers are written with an exponent, by JavaScript and by the services' decimal types alike.
  const [, whole, fraction = "", exponent = "0"] = /^(\d+)(?:\.(\d+))?(?:e([+-]?\d\d?))?$/i.exec(String(value)) ?? []
  const shift = DIGITS - fraction.length + Number(exponent)
  return whole === undefined || shift < 0 ? undefined : BigInt(whole + fraction) * 10n ** BigInt(shift)
}

export function formatAmount(amount: bigint): string {
  if (amount < 0n) return `-${formatAmount(-amount)}`
  const fraction = String(amount % COIN).padStart(DIGITS, "0")
  return `${amount / COIN}.${fraction}`.replace(/\.?0*$/, "")
}

export const formatKnown = (amount: bigint | undefined) => (amount === undefined ? null : formatAmount(amount))

/** Of the amounts that are known; unknown when none is. */
export const sumKnown = (amounts: readonly (bigint | undefined)[]) =>
  amounts.reduce((sum, amount) => (amount === undefined ? sum : (sum ?? 0n) + amount), undefined)
