// Finds the phrases of a search in a text, as the index of the local knowledge base does, and highlights them as HTML.

import { escapePattern } from "#common/escape-pattern.ts"
import { escapeHtml } from "#common/html.ts"

/** English endings. The search compares only stems, so the words of the text can end differently. */
const ENDING = /(?:ies|ing|ed|es|e|s|y)$/i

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
  const sources = longestFirst.map(fold).map((phrase) => {
    if (/^\p{sc=Han}/u.test(phrase)) return Array.from(phrase.replace(/\s/g, ""), escapePattern).join("\\s*")
    const stem = phrase.length > 4 ? phrase.replace(ENDING, "") : phrase
    return `(?<![\\p{L}\\p{N}])${escapePattern(stem).replace(/\s+/g, "\\s+")}${stem === phrase ? "s?" : "\\p{L}{0,4}"}(?![\\p{L}\\p{N}])`
  })
  return new RegExp(sources.join("|"), "giu")
}

/** Replaces accented and full-width letters by plain ones, like the search index. All offsets stay the same. */
const fold = (text: string) =>
  text.replace(/[\u00c0-\u024f\uff01-\uff5e]/g, (character) => character.normalize("NFKD").charAt(0))
