// Cuts a text around the words of a search, and highlights them as HTML.

import { escapeHtml } from "#common/html.ts"

const MAX_LEAD = 40
const SNIPPET_LENGTH = 160
/** In bytes, because a Chinese character costs a model about as many tokens as three letters. */
const MAX_EXCERPT_BYTES = 900

const segmenter = new Intl.Segmenter("zh", { granularity: "sentence" })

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

/** Returns the sentences around the phrases, and their offset. A phrase counts more if it is rare in the text. */
export function excerpt(text: string, phrases: readonly string[]) {
  const maxLength = (text.length * MAX_EXCERPT_BYTES) / Buffer.byteLength(text)
  if (text.length <= maxLength) return { start: 0, text }
  const foldedText = fold(text)
  const matches = phrases.flatMap((phrase) => {
    const pattern = patternOf([phrase])
    const places = pattern ? [...foldedText.matchAll(pattern)] : []
    return places.map(({ index }) => ({ index, weight: 1 / places.length ** 2 }))
  })
  const sentences = Array.from(
    segmenter.segment(text),
    ({ index, segment }) => [index, index + segment.length] as const
  )
  const parts = sentences.map(([start], first) => {
    const [, end] = sentences.findLast(([, end], index) => index === first || end - start <= maxLength)!
    const within = matches.filter(({ index }) => index >= start && index < end)
    return { start, end, weight: within.reduce((sum, { weight }) => sum + weight, 0) }
  })
  const maxWeight = Math.max(...parts.map(({ weight }) => weight))
  const best = parts.filter(({ weight }) => weight === maxWeight)
  // The middle one has text before and after the phrases.
  const { start, end } = best[best.length >> 1]!
  return { start, text: text.slice(start, end) }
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
