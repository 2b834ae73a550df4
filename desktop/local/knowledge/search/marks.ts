// Shows where a text has the words that were looked for, as HTML.

import { escapeHtml } from "#common/html.ts"

const LEAD = 40
const LENGTH = 160

/** What a word may end in besides its stem, which is all that the search compares. */
const ENDING = /(?:ies|ing|ed|es|e|s|y)$/i

/** Nothing when the text has none of the phrases. */
export function marked(text: string, phrases: readonly string[]) {
  const pattern = patternOf(phrases)
  const shown = fold(text)
  let [html, end] = ["", 0]
  for (const { index, 0: found } of pattern ? shown.matchAll(pattern) : []) {
    html += `${escapeHtml(text.slice(end, index))}<em>${escapeHtml(text.slice(index, index + found.length))}</em>`
    end = index + found.length
  }
  return end === 0 ? undefined : html + escapeHtml(text.slice(end))
}

/** The surroundings of the most telling phrase. */
export function snippet(text: string, phrases: readonly string[]) {
  const shown = fold(text)
  const places = phrases.map((phrase) => patternOf([phrase])?.exec(shown)?.index)
  const place = places.find((index) => index !== undefined) ?? 0
  const from = beginningOf(text, place)
  const part = text.slice(from, from + LENGTH).toWellFormed()
  const html = marked(part, phrases) ?? escapeHtml(part)
  return `${from > 0 ? "…" : ""}${html}${from + part.length < text.length ? "…" : ""}`
}

/** Of a word. */
function beginningOf(text: string, place: number) {
  if (place <= LEAD) return 0
  const lead = text.slice(place - LEAD, place)
  const [cut = ""] = /^[^\s\p{sc=Han}]*\s*/u.exec(lead) ?? []
  return cut.length < LEAD ? place - LEAD + cut.length : place
}

function patternOf(phrases: readonly string[]) {
  const sources = phrases.map(fold).map((phrase) => {
    if (/^\p{sc=Han}/u.test(phrase)) return Array.from(phrase.replace(/\s/g, ""), escape).join("\\s*")
    const stem = phrase.length > 4 ? phrase.replace(ENDING, "") : phrase
    return `(?<![\\p{L}\\p{N}])${escape(stem).replace(/\s+/g, "\\s+")}${stem === phrase ? "s?" : "\\p{L}{0,4}"}(?![\\p{L}\\p{N}])`
  })
  return sources.length > 0 ? new RegExp(sources.join("|"), "giu") : undefined
}

const escape = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&")

/** Full-width letters and those with an accent as plain ones, each at its place: the search, too, finds Noël as "Noel". */
const fold = (text: string) =>
  text.replace(/[\u00c0-\u024f\uff01-\uff5e]/g, (character) => character.normalize("NFKD").charAt(0))
