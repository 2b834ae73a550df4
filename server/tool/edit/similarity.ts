// How much two lines differ, at a cost that long lines can't run up.

/** Share of a text that must be the same for it to count as the one that was meant. */
export const SIMILARITY_THRESHOLD = 0.65
/** Steps that one comparison may take. A paragraph of 3,000 characters may still differ in 80 of them. */
const affordableSteps = 500_000

export const isSimilar = (one: string, other: string) => similarity(one, other, SIMILARITY_THRESHOLD) > 0

/** The share of two lines that is the same; 0 when it is below `least`, or too costly to find out. */
export function similarity(one: string, other: string, least: number) {
  const length = Math.max(one.length, other.length, 1)
  const { start, end } = commonEnds(one, other)
  const [a, b] = [one.slice(start, one.length - end), other.slice(start, other.length - end)]
  const allowed = Math.floor(length * (1 - Math.max(least, 0)) + 1e-9)
  const limit = Math.min(allowed, Math.floor(affordableSteps / (2 * Math.max(a.length, b.length, 1))))
  const distance = levenshtein(a, b, limit)
  return distance <= limit ? 1 - distance / length : 0
}

/**
 * The least number of characters to insert, delete or substitute to get from one text to the other. Beyond the limit it
 * is just some larger number: only the part of the table within that distance of the diagonal is computed.
 */
export function levenshtein(a: string, b: string, limit = Infinity) {
  if (Math.abs(a.length - b.length) > limit) return limit + 1
  let above = new Uint32Array(b.length + 1)
  let current = new Uint32Array(b.length + 1)
  for (let column = 0; column <= Math.min(b.length, limit + 1); column++) above[column] = column
  for (let row = 1; row <= a.length; row++) {
    const from = Math.max(1, row - limit)
    const to = Math.min(b.length, row + limit)
    current[from - 1] = from === 1 ? row : unreachable
    let least = current[from - 1]!
    for (let column = from; column <= to; column++) {
      const substituted = above[column - 1]! + (a[row - 1] === b[column - 1] ? 0 : 1)
      const distance = Math.min(substituted, above[column]! + 1, current[column - 1]! + 1)
      current[column] = distance
      least = Math.min(least, distance)
    }
    if (least > limit) return limit + 1
    if (to < b.length) current[to + 1] = unreachable
    ;[above, current] = [current, above]
  }
  return above[b.length]!
}

const unreachable = 2 ** 31

/** For how many characters two texts begin alike, and for how many of the others they end alike. */
export function commonEnds(a: string, b: string) {
  const shorter = Math.min(a.length, b.length)
  let start = 0
  while (start < shorter && a[start] === b[start]) start++
  let end = 0
  while (end < shorter - start && a.at(-1 - end) === b.at(-1 - end)) end++
  return { start, end }
}
