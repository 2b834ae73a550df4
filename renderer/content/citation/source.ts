import type { JsonRecord } from "#common/json.ts"
import { splitMatches } from "#common/text/split-matches.ts"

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
 * Matches citations as models write them: with one code or several, with pages or other words, such as [@a1b2c3, p. 2]
 * or 【见@a1b2c3】, or without brackets.
 */
const MARKER =
  /\\?[[【［][^[\]【】［］\n]{0,200}?@[0-9a-z]{6}(?![\w-])[^[\]【】［］\n]{0,200}[\]】］]|(?<![\w.@/-])@[0-9a-z]{6}(?![\w@-])/g

/**
 * Returns the codes whose sources are worth looking for in earlier messages. Without brackets, one may be any word,
 * such as the type of a BibTeX entry.
 */
export const citedCodes = (text: string) =>
  (text.match(MARKER) ?? [])
    .filter((marker) => !marker.startsWith("@"))
    .flatMap((marker) => marker.match(/(?<=@)[0-9a-z]{6}(?![\w-])/g) ?? [])

/**
 * Replaces the citations of these sources in a text. Others stay text: [@li2020] refers to the author's own
 * bibliography. `page` is what the marker says about the place in the source, such as "p. 2", or empty.
 */
export const replaceCitations = <Replacement>(
  text: string,
  sources: readonly CitationSource[],
  replace: Replace<Replacement>
) =>
  splitMatches(text, MARKER).flatMap((piece) =>
    piece.match ? replaceMarker(piece.text, sources, replace) : piece.text
  )

type Replace<Replacement> = (source: CitationSource, page: string) => Replacement

function replaceMarker<Replacement>(
  marker: string,
  sources: readonly CitationSource[],
  replace: Replace<Replacement>
): readonly (Replacement | string)[] {
  const content = marker.replace(/^\\?[[【［]\s*|\s*\\?[\]】］]$/g, "")
  const citations = Array.from(content.matchAll(/@([\w-]+)([^@]*)/g), ([, code = "", words = ""]) => ({
    code,
    words,
    source: sources.find(({ cite }) => cite === code)
  }))
  if (citations.every(({ source }) => !source)) return [marker]
  const introduction = content.slice(0, content.indexOf("@"))
  const replaced = citations.flatMap(({ code, words, source }) =>
    source ? replaceCode(source, words, replace) : `[@${[code, trimMarks(words)].filter(Boolean).join(", ")}]`
  )
  return [wordsBeside(introduction), ...replaced].filter((part) => part !== "")
}

/** With a digit, the words after a code say which page is meant. */
function replaceCode<Replacement>(source: CitationSource, words: string, replace: Replace<Replacement>) {
  if (!/\d/.test(words)) return [replace(source, ""), wordsBeside(words)]
  const page = trimMarks(words).replace(CONJUNCTION, "")
  const wordsAfterPage = words.slice(words.indexOf(page) + page.length)
  return [replace(source, page), wordsBeside(wordsAfterPage)]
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
export const replaceMarkdownCitations = (
  markdown: string,
  sources: readonly CitationSource[],
  replace: Replace<string>
) =>
  splitMatches(markdown, CODE)
    .flatMap((piece) => (piece.match ? piece.text : replaceCitations(piece.text, sources, replace)))
    .join("")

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
