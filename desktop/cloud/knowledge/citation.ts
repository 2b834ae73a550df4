// Adds to each search result the marker by which an answer cites it, such as `[@a1b2c3]`.

import { createHash } from "node:crypto"
import { isRecord, type JsonRecord, recordOf } from "#common/json.ts"
import { cutText, firstText } from "#desktop/cloud/answer.ts"

type RowChange = (row: JsonRecord, title: string, origin: string) => unknown

/** The fields in which results nest their rows. */
const NESTED = new Set(["data", "items", "sources", "user_knowledge", "result", "documents", "files", "results"])
const MAX_DEPTH = 6
const MARKER_LENGTH = 6
/** The fields in which a row quotes its work. */
const QUOTES = ["content", "abstract", "text", "chunk_text"]

/** Tells a model how to cite the rows. A file would keep the marker, which means nothing outside of the answer. */
export const CITING =
  "In answers cite what you use as [@cite], with the cite of its row; in documents, in their own form."

/** Prepares a result for a model: every row gets its marker, and its quotes are cut to `excerptLength` characters. */
export const citable = (result: unknown, excerptLength = Infinity) =>
  walk(result, (row, title) => ({ ...limitCitationText(row, excerptLength), cite: markerOf(identity(row, title)) }))

/** Replaces the rows of a nested result. Every object with a title is a row. */
export function walk(value: unknown, change: RowChange, depth = 0, origin = ""): unknown {
  if (depth > MAX_DEPTH) return value
  if (Array.isArray(value)) return value.map((item) => walk(item, change, depth + 1, origin))
  if (!isRecord(value)) return value
  const { title, doc_name, filename, metadata, source } = value
  const name = firstText(title, doc_name, filename, recordOf(metadata)["title"])
  if (name) return change(value, name, origin)
  const innerOrigin = firstText(source, origin)
  const members = Object.entries(value).map(([key, member]) => [
    key,
    NESTED.has(key) ? walk(member, change, depth + 1, innerOrigin) : member
  ])
  return Object.fromEntries(members)
}

/** Returns a key that is the same for all rows of the same work. */
export function identity(row: JsonRecord, title: string) {
  const { doi, identifier, source_doc_id, doc_id, id, metadata } = row
  const statedID = firstText(doi, recordOf(metadata)["doi"], identifier, source_doc_id, doc_id, id)
  const withoutPrefix = statedID.replace(/^https?:\/\/(dx\.)?doi\.org\//i, "").replace(/^doi:\s*/i, "")
  return /^10\.\d{4,9}\/\S+$/.test(withoutPrefix) ? `doi:${withoutPrefix.toLowerCase()}` : statedID || title
}

function limitCitationText(row: JsonRecord, length: number) {
  const quotes = QUOTES.flatMap((name) => {
    const quote = row[name]
    return typeof quote === "string" && quote.length > length ? [[name, cutText(quote, length)]] : []
  })
  return { ...row, ...Object.fromEntries(quotes) }
}

function markerOf(identity: string) {
  const digest = createHash("sha256").update(identity).digest().readBigUInt64BE()
  return digest.toString(36).padStart(MARKER_LENGTH, "0").slice(-MARKER_LENGTH)
}
