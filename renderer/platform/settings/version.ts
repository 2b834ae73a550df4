/** Up to this version, the classic layout was the default. */
const NEW_LAYOUT_CUTOFF = "0.0.0"

/** Returns a negative, zero or positive number, or undefined if either isn't a version. Ignores suffixes. */
export function compareVersions(a: string, b: string) {
  const left = numbersOf(a)
  const right = numbersOf(b)
  if (!left || !right) return undefined
  return left.map((number, index) => number - (right[index] ?? 0)).find((difference) => difference !== 0) ?? 0
}

/** True only at the first launch of a version after the cut-off. */
export function shouldEnableNewLayout(previous?: string, current?: string, cutoff = NEW_LAYOUT_CUTOFF) {
  if (!current || !((compareVersions(current, cutoff) ?? 0) > 0)) return false
  return !previous || (compareVersions(previous, cutoff) ?? 1) <= 0
}

const numbersOf = (version: string) => /^v?(\d+)\.(\d+)\.(\d+)(?:[-+].*)?$/is.exec(version.trim())?.slice(1).map(Number)
