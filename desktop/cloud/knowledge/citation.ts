// Gives the rows of a search result the marker by which an answer cites them: `[@a1b2c3]`.

import { createHash } from "node:crypto"
import { isRecord, type JsonRecord } from "#common/json.ts"
import { firstText, recordOf } from "#desktop/cloud/answer.ts"

type RowChange = (row: JsonRecord, title: string, origin: string) => unknown

/** The members under which results keep their rows. */
const NESTED = new Set(["data", "items", "sources", "user_knowledge", "result", "documents", "files", "results"])
const DEEPEST = 6
const MARKER_LENGTH = 6
/** The members in which a row quotes its work. */
const QUOTES = ["content", "abstract", "text", "chunk_text"]

/** What a model gets to read of a result: every row with its marker, and with its quotes cut to that many characters. */
export const citable = (result: unknown, excerptLength = Infinity) =>
  walk(result, (row, title) => ({ ...limitCitationText(row, excerptLength), cite: markerOf(identity(row, title)) }))

/** Replaces the rows of a nested result, which are the objects that have a title. */
export function walk(value: unknown, change: RowChange, depth = 0, origin = ""): unknown {
  if (depth > DEEPEST) return value
  if (Array.isArray(value)) return value.map((item) => walk(item, change, depth + 1, origin))
  if (!isRecord(value)) return value
  const { title, doc_name, filename, metadata, source } = value
  const name = firstText(title, doc_name, filename, recordOf(metadata)["title"])
  if (name) return change(value, name, origin)
  const inner = firstText(source, origin)
  const members = Object.entries(value).map(([key, member]) => [
    key,
    NESTED.has(key) ? walk(member, change, depth + 1, inner) : member
  ])
  return Object.fromEntries(members)
}

/** Equal for rows that name the same work. */
export function identity(row: JsonRecord, title: string) {
  const { doi, identifier, source_doc_id, doc_id, id, metadata } = row
  const named = firstText(doi, recordOf(metadata)["doi"], identifier, source_doc_id, doc_id, id)
  const bare = named.replace(/^https?:\/\/(dx\.)?doi\.org\//i, "").replace(/^doi:\s*/i, "")
  return /^10\.\d{4,9}\/\S+$/.test(bare) ? `doi:${bare.toLowerCase()}` : named || title
}

function limitCitationText(row: JsonRecord, length: number) {
  const quotes = QUOTES.flatMap((name) => {
    const quote = row[name]
    return typeof quote === "string" && quote.length > length ? [[name, cutText(quote, length)]] : []
  })
  return { ...row, ...Object.fromEntries(quotes) }
}

/** Never between the two halves of a character. */
export const cutText = (text: string, length: number) => text.slice(0, length).replace(/[\ud800-\udbff]$/, "")

function markerOf(identity: string) {
  const digest = createHash("sha256").update(identity).digest().readBigUInt64BE()
  return digest.toString(36).padStart(MARKER_LENGTH, "0").slice(-MARKER_LENGTH)
}
