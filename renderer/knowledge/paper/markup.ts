// The search service returns HTML-escaped text with highlighting tags. It is parsed here, and never inserted as HTML.

import { highlight } from "#common/search/highlight.ts"
import { parseQuery } from "#common/search/query.ts"
import { escapeHtml } from "#common/text/html.ts"
import { splitMatches } from "#common/text/split-matches.ts"

interface Run {
  text: string
  /** Whether this is a match of the search. */
  marked: boolean
}

/** Lists the known tags, because text such as "a<b and c>d" only looks like one. */
const TAG = /<\/?(?:em|mark|strong|b|i|u|sub|sup|span|font|p|br)(?:\s+[\w-]+=(?:"[^"]*"|'[^']*'))*\s*\/?>/gi
const ENTITY = /&(?:#(\d{1,7})|#x([\da-f]{1,6})|(amp|lt|gt|quot|apos|nbsp));/gi
const NAMED_ENTITIES: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'", nbsp: " " }

export const plainText = (source: string) => decodeEntities(source.replace(TAG, ""))

export const parseHighlights = (source: string): Run[] =>
  splitMatches(source, /<em(?:\s[^<>]*)?>[^]*?<\/em>/gi)
    .map(({ text, match }) => ({ text: plainText(text), marked: match !== undefined }))
    .filter(({ text }) => text)

/** Returns what is highlighted in a text, each word once. */
export const matchesIn = (source: string) => [
  ...new Set(parseHighlights(source).flatMap(({ text, marked }) => (marked ? text : [])))
]

/** Highlights the words of searches in a plain text, as the search service does. */
export const highlightMatches = (text: string, queries: readonly string[]) =>
  highlight(text, [...new Set(queries.flatMap((query) => parseQuery(query).phrases))]) ?? escapeHtml(text)

const decodeEntities = (text: string) =>
  text.replace(ENTITY, (entity, decimal?: string, hexadecimal?: string, name?: string) => {
    if (name) return NAMED_ENTITIES[name.toLowerCase()] ?? entity
    const code = decimal ? Number(decimal) : parseInt(hexadecimal ?? "", 16)
    return code <= 0x10ffff ? String.fromCodePoint(code) : entity
  })
