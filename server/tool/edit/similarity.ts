// Compares two lines by edit distance, with a bound on the time for long lines.

/** The share of a text that must be equal for it to count as a match. */
export const SIMILARITY_THRESHOLD = 0.65
/** The maximum steps of one comparison. They suffice for 80 differences in a paragraph of 3,000 characters. */
const affordableSteps = 500_000

export const isSimilar = (one: string, other: string) => similarity(one, other, SIMILARITY_THRESHOLD) > 0

/** Returns the share of two lines that is equal, or 0 if it is below `least` or too slow to compute. */
export function similarity(one: string, other: string, least: number) {
  const length = Math.max(one.length, other.length, 1)
  const { start, end } = commonEnds(one, other)
  const a = one.slice(start, one.length - end)
  const b = other.slice(start, other.length - end)
  const allowed = Math.floor(length * (1 - Math.max(least, 0)) + 1e-9)
  const limit = Math.min(allowed, Math.floor(affordableSteps / (2 * Math.max(a.length, b.length, 1))))
  const distance = levenshtein(a, b, limit)
  return distance <= limit ? 1 - distance / length : 0
}

/**
 * The edit distance. If it exceeds `limit`, returns any number above `limit`: only the part of the table within that
 * distance of the diagonal is computed.
 */
export function levenshtein(a: string, b: string, limit = Infinity) {
  if (Math.abs(a.length - b.length) > limit) return limit + 1
  let previousRow = new Uint32Array(b.length + 1)
  let currentRow = new Uint32Array(b.length + 1)
  for (let column = 0; column <= Math.min(b.length, limit + 1); column++) previousRow[column] = column
  for (let row = 1; row <= a.length; row++) {
    const from = Math.max(1, row - limit)
    const to = Math.min(b.length, row + limit)
    currentRow[from - 1] = from === 1 ? row : unreachable
    let rowMinimum = currentRow[from - 1]!
    for (let column = from; column <= to; column++) {
      const substituted = previousRow[column - 1]! + (a[row - 1] === b[column - 1] ? 0 : 1)
      const distance = Math.min(substituted, previousRow[column]! + 1, currentRow[column - 1]! + 1)
      currentRow[column] = distance
      rowMinimum = Math.min(rowMinimum, distance)
    }
    if (rowMinimum > limit) return limit + 1
    if (to < b.length) currentRow[to + 1] = unreachable
    ;[previousRow, currentRow] = [currentRow, previousRow]
  }
  return previousRow[b.length]!
}

const unreachable = 2 ** 31

/** The lengths of the common prefix and suffix of two texts. They don't overlap. */
export function commonEnds(a: string, b: string) {
  const shorter = Math.min(a.length, b.length)
  let start = 0
  while (start < shorter && a[start] === b[start]) start++
  let end = 0
  while (end < shorter - start && a.at(-1 - end) === b.at(-1 - end)) end++
  return { start, end }
}
