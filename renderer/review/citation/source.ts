import type { JsonRecord } from "#common/json.ts"

/** A paper or a passage that a search has found. What is unknown is the empty text. */
export interface CitationSource {
  /** The tool call's id, ":" and the row's position in its output. */
  id: string
  /** The position of its best row in the answer to a search. */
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
  /** Six digits or lower-case letters, by which an answer names the source: `[@a1b2c3]`. */
  cite: string
  url: string | undefined
  /** Found in an earlier turn. Then a text cites it by its code alone, and not by naming its work. */
  earlier: boolean
  /** All that the searches have found of it. */
  rows: readonly JsonRecord[]
}

const SHORTEST_TELLING_TITLE = 10

/** The sources that the text names by DOI or by title, in the order of the list. */
export function citationMatches(text: string, sources: readonly CitationSource[]) {
  const lower = text.toLowerCase()
  const named = new Set(lower.match(/10\.\d{4,9}\/[^\s<>"`]+/g)?.flatMap(readings))
  return sources.filter(({ identifier, title }) => {
    const doi = citationDOI(identifier)
    if (doi && named.has(doi.toLowerCase())) return true
    return title.length >= SHORTEST_TELLING_TITLE && lower.includes(title.toLowerCase())
  })
}

/** The bare DOI, when the identifier is one or the resolver's address of one. */
export const citationDOI = (identifier: string) =>
  /^(?:https?:\/\/(?:dx\.)?doi\.org\/)?(10\.\d{4,9}\/\S+)$/i.exec(identifier.trim())?.[1]

/** One spelling for one web address; nothing for any other scheme. */
export function citationURL(address: string) {
  const url = URL.parse(address.trim())
  return url && /^https?:$/.test(url.protocol) ? url.href : undefined
}

/** Equal for two rows of one work. Passages with citation codes of their own stay apart, or a code would lead nowhere. */
export function citationIdentity(source: CitationSource) {
  if (source.cite) return `cite:${source.cite}`
  const doi = citationDOI(source.identifier)
  if (doi) return `doi:${doi.toLowerCase()}`
  return source.url ?? JSON.stringify([source.library, source.identifier, source.title.toLowerCase(), source.year])
}

/** Any of the trailing marks may belong to the sentence, and Chinese goes on after a DOI without a blank. */
function readings(found: string) {
  const ascii = found.replace(/[^!-~].*/, "")
  const marks = /[.,;:!?)\]}]{0,8}$/.exec(ascii)?.[0].length ?? 0
  return [found, ...Array.from({ length: marks + 1 }, (_, cut) => ascii.slice(0, ascii.length - cut))]
}
