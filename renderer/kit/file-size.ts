const UNITS = ["KB", "MB", "GB"]

/** Shows one decimal for amounts below ten. */
export function formatSize(bytes: number) {
  if (bytes < 1024) return `${bytes} B`
  let amount = bytes / 1024
  let unit = 0
  // An amount that would be rounded up to 1024 becomes 1.0 of the next unit.
  while (amount >= 1023.5 && unit < UNITS.length - 1) [amount, unit] = [amount / 1024, unit + 1]
  return `${amount.toFixed(amount < 9.95 ? 1 : 0)} ${UNITS[unit]}`
}
