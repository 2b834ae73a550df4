/** The last version whose layout was the classic one unless the user chose otherwise. */
const NEW_LAYOUT_CUTOFF = "0.0.0"

/** The sign tells the order; nothing when either is no version. A pre-release or build suffix doesn't count. */
export function compareVersions(a: string, b: string) {
  const [left, right] = [numbersOf(a), numbersOf(b)]
  if (!left || !right) return undefined
  return left.map((number, index) => number - (right[index] ?? 0)).find((difference) => difference !== 0) ?? 0
}

/** True at the one launch that first runs a version after the cut-off. */
export function shouldEnableNewLayout(previous?: string, current?: string, cutoff = NEW_LAYOUT_CUTOFF) {
  if (!current || !((compareVersions(current, cutoff) ?? 0) > 0)) return false
  return !previous || (compareVersions(previous, cutoff) ?? 1) <= 0
}

const numbersOf = (version: string) => /^v?(\d+)\.(\d+)\.(\d+)(?:[-+].*)?$/is.exec(version.trim())?.slice(1).map(Number)
