// Extracts papers and passages from the output of search tools.

import { isRecord, type JsonRecord } from "#common/json.ts"
import type { Part } from "#common/records/message.ts"
import { citationDOI, citationIdentity, type CitationSource, citationURL } from "#renderer/content/citation/source.ts"
import { type FinishedTool, finishedTool } from "#renderer/session/derived/tool-output.ts"

/**
 * Longer output isn't parsed at all and yields no sources. Citations listed in the metadata are
 * used regardless of this length.
 */
const MAX_OUTPUT_LENGTH = 4_000_000
/**
 * Arrays and containers each add a level. A row inside six nested arrays is at depth 6 and is
 * skipped.
 */
const MAX_DEPTH = 5
/**
 * Limits both the rows of one tool call and the items visited in each array.
 */
const MAX_ROWS = 200
/**
 * Visited in this order, which therefore decides the rank of rows from different containers in one
 * record.
 */
const CONTAINERS = ["data", "items", "sources", "user_knowledge", "result", "documents", "files", "results"]

const SEARCH_TOOLS = new Set(["quorvel_search", "quorvel_papers", "quorvel_content"])
const NONE: readonly CitationSource[] = []

/**
 * Keeps the source objects of a tool identical between calls. The caches for merged and earlier
 * sources are keyed by these objects and would miss without it.
 */
const sourcesByTool = new WeakMap<FinishedTool, readonly CitationSource[]>()

/** Returns what a tool part has found. For any other part, the list is empty. */
export function sourcesOfSearch(part: Part) {
  const tool = part.type === "tool" && SEARCH_TOOLS.has(part.tool) ? finishedTool(part) : undefined
  if (!tool) return NONE
  const sources = sourcesByTool.get(tool) ?? citationSources(tool)
  sourcesByTool.set(tool, sources)
  return sources
}

export function citationSources({ input, output, callID, metadata, json }: Omit<FinishedTool, "tool">) {
  const query = firstText(input["query"])
  const rows: CitationSource[] = []

  function visit(value: unknown, inheritedSource: string, depth: number) {
    if (depth > MAX_DEPTH || rows.length >= MAX_ROWS) return
    if (Array.isArray(value)) for (const item of value.slice(0, MAX_ROWS)) visit(item, inheritedSource, depth + 1)
    if (!isRecord(value) || value["error"] || value["status"] === "failed") return
    // A record without its own source takes that of the nearest record around it.
    const source = firstText(value["source"], inheritedSource)
    const row = rowOf(value, source)
    // A title makes a record a source and ends the descent, so rows nested inside it aren't
    // listed. Numbering happens before duplicates are merged: if the second of three rows repeats
    // the first, c:1 and c:3 remain.
    if (row.title)
      rows.push({ id: `${callID}:${rows.length + 1}`, rank: rows.length + 1, ...row, rows: [{ record: value, query }] })
    else for (const name of CONTAINERS) visit(value[name], source, depth + 1)
  }

  // A citation list in the metadata replaces the output, even when the list is empty.
  const listedCitations = isRecord(metadata) && metadata["citations"]
  if (Array.isArray(listedCitations)) visit({ items: listedCitations }, "", 0)
  else if (output.length <= MAX_OUTPUT_LENGTH) visit(json(), "", 0)
  return withoutDuplicates(rows)
}

/**
 * Groups keep the order in which their first source appeared. A source without duplicates is
 * returned as the same object.
 */
export const withoutDuplicates = (sources: readonly CitationSource[]) =>
  [...Map.groupBy(sources, citationIdentity).values()].map((duplicates) => duplicates.reduce(mergeSources))

const merges = new WeakMap<CitationSource, WeakMap<CitationSource, CitationSource>>()

/** Caches the result for each pair, so that finished answers aren't rendered again. */
function mergeSources(one: CitationSource, other: CitationSource) {
  const knownMerges = merges.get(one) ?? new WeakMap<CitationSource, CitationSource>()
  merges.set(one, knownMerges)
  // A citation opens the first passage, so passages for the current question and with a better rank come first.
  const isBetter = one.earlier === other.earlier ? other.rank < one.rank : one.earlier
  // The better source gives the excerpt, the rank and the first rows. The id, title and remaining
  // details stay those of the source found first.
  const [best, next] = isBetter ? [other, one] : [one, other]
  const merged = knownMerges.get(other) ?? {
    ...one,
    library: one.library || other.library,
    earlier: one.earlier && other.earlier,
    excerpt: best.excerpt || next.excerpt,
    rank: best.rank,
    rows: [...best.rows, ...next.rows]
  }
  knownMerges.set(other, merged)
  return merged
}

const earlierCopies = new WeakMap<CitationSource, CitationSource>()

/** The sources that later turns can still cite. */
export const toEarlierSources = (sources: readonly CitationSource[]) =>
  sources.flatMap((source) => {
    if (source.earlier) return source
    // Without a code, a later turn has no way to name the source, so it is dropped.
    if (!source.cite) return []
    const earlierCopy = earlierCopies.get(source) ?? { ...source, earlier: true }
    earlierCopies.set(source, earlierCopy)
    return earlierCopy
  })

/**
 * Returns an empty title if the record isn't a source itself, which tells visit to search its
 * containers.
 */
function rowOf(record: JsonRecord, source: string): Omit<CitationSource, "id" | "rank" | "rows"> {
  const metadata = isRecord(record["metadata"]) ? record["metadata"] : {}
  const text = (...names: string[]) => firstText(...names.map((name) => record[name]))
  const identifier = firstText(record["doi"], metadata["doi"], text("identifier", "source_doc_id", "doc_id", "id"))
  const year = record["year"] ?? record["publish_year"] ?? metadata["year"]
  // A passage from a library doesn't take the inherited source: in library “库” below source “索引”,
  // its source is empty unless it names a venue, journal or publisher.
  const library = text("kb_name")
  // Only six lowercase letters or digits count as a code, so “A1B2C3” becomes an empty string.
  const cite = text("cite")
  return {
    title: firstText(text("title", "doc_name", "filename"), metadata["title"]),
    authors: namesOf(record["authors"] ?? record["author"] ?? metadata["authors"] ?? metadata["author"]),
    year: Number.isInteger(year) ? String(year) : firstText(year),
    source: text("venue", "journal", "publisher") || (library ? "" : source),
    library,
    excerpt: text("content", "text", "chunk_text", "abstract"),
    identifier,
    cite: /^[0-9a-z]{6}$/.test(cite) ? cite : "",
    url: citationURL(firstText(text("url", "landing_page_url"), metadata["url"])) ?? linkOf(identifier),
    earlier: false
  }
}

/**
 * For the DOI 10.1000/a#1 the path ends in a%231. An identifier that isn't a DOI is tried as an
 * address itself.
 */
function linkOf(identifier: string) {
  const doi = citationDOI(identifier)
  // Some DOIs contain "#" or "?", which would end the path of the URL.
  return citationURL(doi ? `https://doi.org/${doi.replace(/[#?]/g, encodeURIComponent)}` : identifier)
}

/**
 * Entries that are neither text nor a record with a name are left out: ["A", { name: "B" }, 1]
 * gives “A, B”.
 */
function namesOf(authors: unknown) {
  if (!Array.isArray(authors)) return firstText(authors)
  const names = authors.map((author) => firstText(isRecord(author) ? author["name"] : author))
  return names.filter(Boolean).join(", ")
}

/**
 * Skips blank texts and values of other types, including numbers, which is why rowOf converts an
 * integer year before it gets here.
 */
const firstText = (...values: unknown[]) =>
  values.map((value) => (typeof value === "string" ? value.trim() : "")).find(Boolean) ?? ""
