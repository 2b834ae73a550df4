// Which paths a few typed characters mean.

import { basename } from "node:path"
import { slashed } from "#server/runtime/file/path.ts"

/** The entries whose paths hold the characters of every word of the query in their order; the best first. */
export function rank<Entry extends { readonly path: string }>(
  entries: readonly Entry[],
  query: string,
  limit: number
): readonly Entry[] {
  const words = slashed(fold(query)).split(/\s+/).filter(Boolean)
  const best: { readonly entry: Entry; readonly cost: number }[] = []
  for (const entry of entries) {
    const path = slashed(fold(entry.path))
    // Of paths that match equally well, the shorter is the likelier.
    const cost = words.reduce((sum, word) => sum + costOf(path, word), path.length / 10_000)
    if (cost > (best[limit - 1]?.cost ?? Number.MAX_VALUE)) continue
    const before = best.findLastIndex((one) => one.cost < cost || (one.cost === cost && one.entry.path < entry.path))
    best.splice(before + 1, 0, { entry, cost })
    best.length = Math.min(best.length, limit)
  }
  return best.map(({ entry }) => entry)
}

/** Chinese input methods give full-width letters and signs, and a Mac puts blanks into names that nobody can type. */
export const fold = (text: string) => text.normalize("NFKC").toLowerCase()

/** The name counts before the folders, and characters that stand together before scattered ones. */
function costOf(path: string, word: string) {
  const scattered = gapsIn(path, word)
  if (scattered === Infinity) return Infinity
  const name = basename(path)
  if (name === word || name.startsWith(`${word}.`)) return 0
  if (name.startsWith(word)) return 1
  if (name.includes(word)) return 2
  if (path.includes(word)) return 3
  const inName = gapsIn(name, word)
  return inName === Infinity ? 5 + scattered / 100 : 4 + inName / 100
}

/** How many other characters stand between those of the word. */
function gapsIn(text: string, word: string) {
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
