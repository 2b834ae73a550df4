// Cuts a text around the words of a search, and highlights them as HTML.

import { findPhrases, highlight } from "#common/search/highlight.ts"
import { escapeHtml } from "#common/text/html.ts"

const MAX_LEAD = 40
const SNIPPET_LENGTH = 160
/** In bytes, because a Chinese character costs a model about as many tokens as three letters. */
const MAX_EXCERPT_BYTES = 900

const segmenter = new Intl.Segmenter("zh", { granularity: "sentence" })

/** Returns the text around the first phrase that it contains. */
export function snippet(text: string, phrases: readonly string[]) {
  const places = phrases.flatMap((phrase) => findPhrases(text, [phrase])[0] ?? [])
  const place = places[0]?.start ?? 0
  const from = beginningOf(text, place)
  const part = text.slice(from, from + SNIPPET_LENGTH).toWellFormed()
  const html = highlight(part, phrases) ?? escapeHtml(part)
  return `${from > 0 ? "…" : ""}${html}${from + part.length < text.length ? "…" : ""}`
}

/** Returns the sentences around the phrases, and their offset. A phrase counts more if it is rare in the text. */
export function excerpt(text: string, phrases: readonly string[]) {
  const maxLength = (text.length * MAX_EXCERPT_BYTES) / Buffer.byteLength(text)
  if (text.length <= maxLength) return { start: 0, text }
  const matches = phrases.flatMap((phrase) => {
    const places = findPhrases(text, [phrase])
    return places.map(({ start }) => ({ index: start, weight: 1 / places.length ** 2 }))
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
