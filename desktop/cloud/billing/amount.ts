// Amounts of coins are bigints in units of 10^-18, so that sums are exact.

const DIGITS = 18
const COIN = 10n ** BigInt(DIGITS)

/** Returns undefined unless the value is a valid amount: it must not be negative or have more than 18 decimals. */
export function parseAmount(value: unknown) {
  if (typeof value !== "string" && typeof value !== "number") return undefined
  // JavaScript and the services' decimal types write small numbers with an exponent.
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

/** Adds up the known amounts. Returns undefined if none is known. */
export const sumKnown = (amounts: readonly (bigint | undefined)[]) =>
  amounts.reduce((sum, amount) => (amount === undefined ? sum : (sum ?? 0n) + amount), undefined)
