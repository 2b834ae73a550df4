// Highlights the words of a search in a text, as HTML.

import { escapeHtml } from "#common/html.ts"

const MAX_LEAD = 40
const SNIPPET_LENGTH = 160

/** English endings. The search compares only stems, so the words of the text can end differently. */
const ENDING = /(?:ies|ing|ed|es|e|s|y)$/i

/** Returns undefined if the text contains none of the phrases. */
export function highlight(text: string, phrases: readonly string[]) {
  const pattern = patternOf(phrases)
  const foldedText = fold(text)
  let [html, end] = ["", 0]
  for (const { index, 0: found } of pattern ? foldedText.matchAll(pattern) : []) {
    html += `${escapeHtml(text.slice(end, index))}<em>${escapeHtml(text.slice(index, index + found.length))}</em>`
    end = index + found.length
  }
  return end === 0 ? undefined : html + escapeHtml(text.slice(end))
}

/** Returns the text around the first phrase that it contains. */
export function snippet(text: string, phrases: readonly string[]) {
  const foldedText = fold(text)
  const places = phrases.map((phrase) => patternOf([phrase])?.exec(foldedText)?.index)
  const place = places.find((index) => index !== undefined) ?? 0
  const from = beginningOf(text, place)
  const part = text.slice(from, from + SNIPPET_LENGTH).toWellFormed()
  const html = highlight(part, phrases) ?? escapeHtml(part)
  return `${from > 0 ? "…" : ""}${html}${from + part.length < text.length ? "…" : ""}`
}

/** Where a snippet begins: up to `MAX_LEAD` characters before the match, at the start of a word. */
function beginningOf(text: string, place: number) {
  if (place <= MAX_LEAD) return 0
  const lead = text.slice(place - MAX_LEAD, place)
  const [cut = ""] = /^[^\s\p{sc=Han}]*\s*/u.exec(lead) ?? []
  return cut.length < MAX_LEAD ? place - MAX_LEAD + cut.length : place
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

/** Replaces accented and full-width letters by plain ones, like the search index. All offsets stay the same. */
const fold = (text: string) =>
  text.replace(/[\u00c0-\u024f\uff01-\uff5e]/g, (character) => character.normalize("NFKD").charAt(0))
