// Shortens the results of one source to what a model can read.

import { isRecord, type JsonRecord, recordOf } from "#common/json.ts"
import { cutText } from "#desktop/cloud/answer.ts"
import { citable } from "#desktop/cloud/knowledge/citation.ts"
import { RETRACTION_PREFIX } from "#desktop/cloud/papers/public/paper.ts"
import { type PaperQuery, paperTitleQuery } from "#desktop/cloud/papers/query.ts"

/** The text fields of a row, its `year` and its `authors`. */
type PaperExcerpt = JsonRecord

export interface PaperSourceResult {
  source: string
  items: PaperExcerpt[]
  /** Whether rows were left out because of their size. */
  truncated?: boolean
  /** The number of rows that are no papers or don't match the query. */
  excluded?: number
  /** See `FoundPapers`. */
  not_found?: string[]
  error?: string
}

type Filters = Pick<PaperQuery, "query" | "from_year" | "to_year">

/** The length of an abstract or passage for the pages. */
const EXCERPT_LIMIT = 1200
/** The length of the same text for the model. */
export const MODEL_EXCERPT_LIMIT = 400
const SOURCE_BUDGET_BYTES = 4500
const MAX_AUTHORS = 8

/** The maximal length of each text field. */
const MAX_TEXT_LENGTHS = {
  id: Infinity,
  doc_id: Infinity,
  external_id: Infinity,
  identifier: Infinity,
  collection_id: Infinity,
  title: Infinity,
  content: EXCERPT_LIMIT,
  abstract: EXCERPT_LIMIT,
  venue: 300,
  doi: Infinity,
  source: 300,
  language: 300,
  kb_name: 300
}

/** Announcements that journals list among their papers, such as calls for papers. */
const NO_PAPER = /(选题指南|征稿启事|征稿通知|投稿须知|征订启事|稿约)$/

export function paperSourceResult(
  source: string,
  rows: readonly unknown[],
  limit: number,
  filters: Filters,
  error?: unknown
): PaperSourceResult {
  const matching = rows.filter(isRecord).filter(isWanted(filters))
  return {
    source,
    ...boundedPaperRows(matching.slice(0, limit).map(paperExcerpt), SOURCE_BUDGET_BYTES),
    excluded: rows.length - matching.length,
    ...(error !== undefined && error !== null && { error: cutText(errorText(error), 500) })
  }
}

export function paperExcerpt(row: unknown): PaperExcerpt {
  const record = recordOf(row)
  const metadata = recordOf(record["metadata"])
  const texts = Object.entries(MAX_TEXT_LENGTHS).flatMap(([name, length]) => {
    const value = record[name] ?? metadata[name]
    return typeof value === "string" ? [[name, cutText(value, length)]] : []
  })
  const { year, authors } = record
  return {
    ...Object.fromEntries(texts),
    ...((typeof year === "number" || typeof year === "string") && { year }),
    ...(Array.isArray(authors) && {
      authors: authors
        .slice(0, MAX_AUTHORS)
        .filter((author) => typeof author === "string")
        .map((author) => cutText(author, 80))
    })
  }
}

/** Returns the rows that fit into the budget. A small row may still fit after a large one was left out. */
export function boundedPaperRows(excerpts: readonly PaperExcerpt[], budgetBytes: number) {
  let remainingBytes = budgetBytes
  const items = excerpts.filter((excerpt) => {
    const size = Buffer.byteLength(JSON.stringify(citable(excerpt, MODEL_EXCERPT_LIMIT))) + 1
    if (size > remainingBytes) return false
    remainingBytes -= size
    return true
  })
  return { items, truncated: items.length < excerpts.length }
}

function isWanted({ query, from_year, to_year }: Filters) {
  const wantedTitle = paperTitleQuery(query)
  return ({ title, year }: JsonRecord) => {
    const name = typeof title === "string" ? title.trim() : ""
    if (!name || NO_PAPER.test(name) || (wantedTitle && normalizeTitle(name) !== normalizeTitle(wantedTitle)))
      return false
    if (from_year === undefined && to_year === undefined) return true
    const publishedYear = typeof year === "string" && /^\d{4}$/.test(year) ? Number(year) : year
    return (
      Number.isInteger(publishedYear) &&
      Number(publishedYear) >= (from_year ?? 0) &&
      Number(publishedYear) <= (to_year ?? 9999)
    )
  }
}

const normalizeTitle = (title: string) =>
  title
    .replace(RETRACTION_PREFIX, "")
    .normalize("NFKC")
    .toLowerCase()
    .replace(/[\s\p{P}]/gu, "")

const errorText = (error: unknown) => (typeof error === "string" ? error : JSON.stringify(error))
