// Tells which ligature an unknown character is, by its place in English words.

/** The letters before and behind each ligature in most words. A space stands for the edge of a word. */
const LIGATURES: readonly [letters: string, neighbours: RegExp][] = [
  ["fi", /^.[^aiouy ]$/],
  ["fl", /^[^aeiouy][aeiouy]$/],
  ["ff", /^[aeiouy][aeious ]$/],
  ["ffi", /^.[^aiouy ]$/],
  ["ffl", /^.[aeiouy]$/],
  ["ti", /^[^i ][^iluy ]$/],
  ["tt", /^[aeiou][aeiloru]$/],
  ["ft", /^[aeiou][estw ]$/],
  ["tti", /^[aeiou][mnov]$/]
]
/** The width of a ligature, as a share of that of its letters. */
const NARROWING = 0.95
/** How much the neighbours count beside the width. */
const NEIGHBOURS_WEIGHT = 0.3

/**
 * Returns the letters for which U+0000 stands in the text of a page, or undefined if it isn't within words. A font that has a
 * ligature never shows its letters one by one.
 */
export function guessLigature(text: string, width: number, widths: ReadonlyMap<string, number>) {
  // oxlint-disable-next-line no-control-regex -- It is what it looks for.
  const neighbours = Array.from(
    text.toLowerCase().matchAll(/(?<=(.))\0(?=(.))/gs),
    ([, before, behind]) => `${before}${behind}`
  )
  if (neighbours.filter((pair) => /\p{Ll}/u.test(pair)).length * 2 < neighbours.length) return undefined
  const ranked = LIGATURES.filter(([letters]) => !text.includes(letters)).map(([letters, usual]) => {
    const usualWidth = [...letters].reduce((sum, letter) => sum + (widths.get(letter) ?? 0), 0) * NARROWING
    const unusual = neighbours.filter((pair) => !usual.test(pair)).length / neighbours.length
    return { letters, distance: Math.abs(width / usualWidth - 1) + unusual * NEIGHBOURS_WEIGHT }
  })
  return ranked.sort((one, other) => one.distance - other.distance)[0]?.letters
}
