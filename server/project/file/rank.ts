// Fuzzy search for file paths.

import { basename } from "node:path"
import { withSlashes } from "#server/runtime/file/path.ts"

/** Returns the entries whose paths contain the characters of each word in order, best match first. */
export function rank<Entry extends { readonly path: string }>(
  entries: readonly Entry[],
  query: string,
  limit: number
): readonly Entry[] {
  const words = withSlashes(normalizeForSearch(query)).split(/\s+/).filter(Boolean)
  const best: { readonly entry: Entry; readonly cost: number }[] = []
  for (const entry of entries) {
    const path = withSlashes(normalizeForSearch(entry.path))
    // Of equally good matches, the shorter path comes first.
    const cost = words.reduce((sum, word) => sum + costOf(path, word), path.length / 10_000)
    if (cost > (best[limit - 1]?.cost ?? Number.MAX_VALUE)) continue
    const previousIndex = best.findLastIndex(
      (one) => one.cost < cost || (one.cost === cost && one.entry.path < entry.path)
    )
    best.splice(previousIndex + 1, 0, { entry, cost })
    best.length = Math.min(best.length, limit)
  }
  return best.map(({ entry }) => entry)
}

/**
 * Normalizes text for comparison: Chinese input methods produce full-width characters, and macOS puts special spaces
 * into the names of screenshots.
 */
export const normalizeForSearch = (text: string) => text.normalize("NFKC").toLowerCase()

/**
 * A match in the file name is better than one in its folders, and adjacent characters are better than scattered ones.
 */
function costOf(path: string, word: string) {
  const gapsInPath = countGaps(path, word)
  if (gapsInPath === Infinity) return Infinity
  const name = basename(path)
  if (name === word || name.startsWith(`${word}.`)) return 0
  if (name.startsWith(word)) return 1
  if (name.includes(word)) return 2
  if (path.includes(word)) return 3
  const gapsInName = countGaps(name, word)
  return gapsInName === Infinity ? 5 + gapsInPath / 100 : 4 + gapsInName / 100
}

/** Counts the characters between those of the word. Infinity if the word doesn't match. */
function countGaps(text: string, word: string) {
  let gaps = 0
  let next = 0
  for (const character of word) {
    const found = text.indexOf(character, next)
    if (found === -1) return Infinity
    if (next > 0) gaps += found - next
    next = found + character.length
  }
  return gaps
}
