import type { JsonRecord } from "#common/json.ts"

/** A paper or passage that a search has found. Unknown fields are empty strings. */
export interface CitationSource {
  /** The tool call's id, ":" and the row's position in its output. */
  id: string
  /** Position of its best row in the results of a search. */
  rank: number
  title: string
  authors: string
  year: string
  /** The venue, journal or publisher. */
  source: string
  /** The knowledge base that the passage comes from. */
  library: string
  excerpt: string
  /** A DOI, or another identifier of the work. */
  identifier: string
  /** Six digits or lower-case letters with which an answer cites the source: `[@a1b2c3]`. */
  cite: string
  url: string | undefined
  /** Found in an earlier turn, so only its code cites it, not its DOI or title. */
  earlier: boolean
  /** All rows that searches have returned for it. */
  rows: readonly SourceRow[]
}

interface SourceRow {
  record: JsonRecord
  /** What the agent has searched for. Empty if it has read the source by its id. */
  query: string
}

const MIN_TITLE_LENGTH = 10

/**
 * A marker as models write it: with one code or several, with pages or other words, such as [@a1b2c3, p. 2] or
 * 【见@a1b2c3】, or without brackets. Splitting a text at it keeps the markers.
 */
const MARKER =
  /(\\?[[【［][^[\]【】［］\n]{0,200}?@[0-9a-z]{6}(?![\w-])[^[\]【】［］\n]{0,200}[\]】］]|(?<![\w.@/-])@[0-9a-z]{6}(?![\w@-]))/

/**
 * Returns the codes whose sources are worth looking for in earlier messages. Without brackets, one may be any word,
 * such as the type of a BibTeX entry.
 */
export const citedCodes = (text: string) =>
  text
    .split(MARKER)
    .flatMap((piece, index) =>
      index % 2 && !piece.startsWith("@") ? (piece.match(/(?<=@)[0-9a-z]{6}(?![\w-])/g) ?? []) : []
    )

/**
 * Replaces the citations of these sources in a text. Others stay text: [@li2020] refers to the author's own
 * bibliography. `page` is what the marker says about the place in the source, such as "p. 2", or empty.
 */
export function replaceCitations<Replacement>(
  text: string,
  sources: readonly CitationSource[],
  replace: (source: CitationSource, page: string) => Replacement
) {
  return text.split(MARKER).flatMap<Replacement | string>((piece, index) => {
    if (index % 2 === 0) return piece || []
    const marker = piece.replace(/^\\?[[【［]\s*|\s*\\?[\]】］]$/g, "")
    const citations = Array.from(marker.matchAll(/@([\w-]+)([^@]*)/g), ([, key = "", text = ""]) => ({
      key,
      text,
      words: trimMarks(text),
      source: sources.find(({ cite }) => cite === key)
    }))
    if (citations.every(({ source }) => !source)) return piece
    const replaced = citations.flatMap(({ key, text, words, source }) => {
      if (!source) return `[@${[key, words].filter(Boolean).join(", ")}]`
      if (!/\d/.test(words)) return [replace(source, ""), wordsBeside(text)]
      const page = words.replace(CONJUNCTION, "")
      return [replace(source, page), wordsBeside(text.slice(text.indexOf(page) + page.length))]
    })
    return [wordsBeside(marker.slice(0, marker.indexOf("@"))), ...replaced].filter((part) => part !== "")
  })
}

/** Matches what separates a marker's codes and words. */
const SEPARATORS = /^[\s,，;；、:：^-]+|[\s,，;；、:：^-]+$/g

/** Matches the word before the next code of a marker. */
const CONJUNCTION = /[\s,，;；、]*(?:\b(?:and|or)|以及|[和与與及或])$/i

const trimMarks = (text: string) => text.replace(SEPARATORS, "")

/** Returns the words beside a citation, with the blank between them and it. */
const wordsBeside = (text: string) =>
  trimMarks(text) && text.replace(SEPARATORS, (marks) => (/\s/.test(marks) ? " " : ""))

/** Matches fenced code, also without an end, and code within a paragraph. */
const CODE =
  /^[ \t>]*(?:(?:[-*+]|\d+[.)]) +)?(`{3,}(?=[^`\n]*$)|~{3,})[^]*?(?:\n[ \t>]*\1[`~]*[ \t]*$|(?![^]))|(?<!`)(`+)(?!`)(?:[^\n]|\n(?![ \t]*\n))*?(?<!`)\2(?!`)/gm

/** Replaces the citations in Markdown. Code stays as it is. */
export function replaceMarkdownCitations(
  markdown: string,
  sources: readonly CitationSource[],
  replace: (source: CitationSource, page: string) => string
) {
  const pieces: string[] = []
  let end = 0
  for (const { 0: code, index } of markdown.matchAll(CODE)) {
    pieces.push(...replaceCitations(markdown.slice(end, index), sources, replace), code)
    end = index + code.length
  }
  return [...pieces, ...replaceCitations(markdown.slice(end), sources, replace)].join("")
}

/** The number of a source as the text shows it, with the page if there is one. */
export const citationLabel = (number: number, page = "") => (page ? `${number}, ${page}` : String(number))

/** Returns the sources that the text names by DOI or by title, in the order of the list. */
export function citationMatches(text: string, sources: readonly CitationSource[]) {
  const lower = text.toLowerCase()
  const namedDOIs = new Set(lower.match(/10\.\d{4,9}\/[^\s<>"`]+/g)?.flatMap(possibleDOIs))
  return sources.filter(({ identifier, title }) => {
    const doi = citationDOI(identifier)
    if (doi && namedDOIs.has(doi.toLowerCase())) return true
    return title.length >= MIN_TITLE_LENGTH && lower.includes(title.toLowerCase())
  })
}

/** Returns the bare DOI if the identifier is one, or a doi.org address of one. */
export const citationDOI = (identifier: string) =>
  /^(?:https?:\/\/(?:dx\.)?doi\.org\/)?(10\.\d{4,9}\/\S+)$/i.exec(identifier.trim())?.[1]

/** Normalizes a web address. Returns undefined for any other scheme. */
export function citationURL(address: string) {
  const url = URL.parse(address.trim())
  return url && /^https?:$/.test(url.protocol) ? url.href : undefined
}

/**
 * Returns the same key for two rows of one work. Passages with different citation codes stay apart, or a code would
 * lead nowhere.
 */
export function citationIdentity(source: CitationSource) {
  if (source.cite) return `cite:${source.cite}`
  const doi = citationDOI(source.identifier)
  if (doi) return `doi:${doi.toLowerCase()}`
  return source.url ?? JSON.stringify([source.library, source.identifier, source.title.toLowerCase(), source.year])
}

/** Returns all readings of a DOI: trailing marks may belong to the sentence, and Chinese follows without a space. */
function possibleDOIs(found: string) {
  const ascii = found.replace(/[^!-~].*/, "")
  const marks = /[.,;:!?)\]}]{0,8}$/.exec(ascii)?.[0].length ?? 0
  return [found, ...Array.from({ length: marks + 1 }, (_, cut) => ascii.slice(0, ascii.length - cut))]
}
