// Finds the phrases of a search in a text, as the index of the local knowledge base does, and highlights them as HTML.

import { escapePattern } from "#common/text/escape-pattern.ts"
import { escapeHtml } from "#common/text/html.ts"

/** English endings. The search compares only stems, so the words of the text can end differently. */
const ENDING = /(?:ies|ing|ed|es|e|s|y)$/i

/** Scripts without spaces between words. The index treats each of their characters as a word. */
const UNSPACED = "\\p{sc=Han}\\p{sc=Hiragana}\\p{sc=Katakana}"
const STARTS_UNSPACED = new RegExp(`^[${UNSPACED}]`, "u")
/** In 用LSTM模型, the word ends where the Chinese begins. */
const LETTER = `[[\\p{L}\\p{N}]--[${UNSPACED}]]`

/**
 * What can be between two characters of a word: its hyphenation on a PDF page, or the sign of a raised or lowered
 * character, as in "H_2O" and "10^{−5}".
 */
const JOINT = "(?:-\\n|[\\^_\\{\\}]{1,2})?"

/** A footnote mark between two words. */
const NOTE = "(?:\\^(?:\\{[^\\{\\}]*\\}|[^\\s\\{\\}]{1,3}))?"

/** Returns undefined if the text contains none of the phrases. */
export function highlight(text: string, phrases: readonly string[]) {
  let [html, rest] = ["", 0]
  for (const { start, end } of findPhrases(text, phrases)) {
    html += `${escapeHtml(text.slice(rest, start))}<em>${escapeHtml(text.slice(start, end))}</em>`
    rest = end
  }
  return rest === 0 ? undefined : html + escapeHtml(text.slice(rest))
}

/** Returns the places of the phrases in the text. They don't overlap: where several begin, the longest one counts. */
export function findPhrases(text: string, phrases: readonly string[]) {
  if (phrases.length === 0) return []
  const matches = fold(text).matchAll(patternOf(phrases))
  return Array.from(matches, ({ index, 0: found }) => ({ start: index, end: index + found.length }))
}

function patternOf(phrases: readonly string[]) {
  const longestFirst = phrases.toSorted((one, other) => other.length - one.length)
  // A phrase can come from a text with the signs of raised characters, and is searched on the page, which has none.
  const plain = longestFirst.map((phrase) => fold(phrase).replace(/[\^_{}]/g, ""))
  const sources = plain.map((phrase) => {
    if (STARTS_UNSPACED.test(phrase)) return Array.from(phrase.replace(/\s/g, ""), escapePattern).join("\\s*")
    const stem = phrase.length > 4 ? phrase.replace(ENDING, "") : phrase
    const ending = stem === phrase ? "s?" : `${LETTER}{0,4}`
    const words = stem.split(/\s+/).map((word) => Array.from(word, escapePattern).join(JOINT))
    return `(?<!${LETTER})${words.join(`${NOTE}\\s+`)}${ending}(?!${LETTER})`
  })
  return new RegExp(sources.join("|"), "giv")
}

/** Replaces accented and full-width letters by plain ones, like the search index. All offsets stay the same. */
const fold = (text: string) =>
  text
    .replaceAll("−", "-")
    .replace(/[\u00c0-\u024f\uff01-\uff5e]/g, (character) => character.normalize("NFKD").charAt(0))
