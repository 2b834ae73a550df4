// Turns a source that an answer cites into an item for the panel, with the passages that the agent has read.

import type { KnowledgeHit, KnowledgeSnippet } from "#common/cloud/knowledge.ts"
import type { JsonRecord } from "#common/json.ts"
import type { CitationSource } from "#renderer/content/citation/source.ts"
import { highlightMatches } from "#renderer/knowledge/paper/markup.ts"

export interface CitedWork {
  hit: KnowledgeHit
  /** The name of its knowledge base. Empty if unknown. */
  library: string
  passages: readonly KnowledgeSnippet[]
}

/** Returns undefined for a source that isn't from a knowledge base. */
export function toCitedWork({ title, library, rows }: CitationSource): CitedWork | undefined {
  const knowledgeRows = rows.filter(({ record }) => collectionOf(record))
  const row = knowledgeRows[0]?.record
  if (!row) return undefined
  const text = (...names: string[]) => textsOf(names.map((name) => row[name]))[0] ?? ""
  const year = row["publish_year"] ?? row["year"]
  const start = text("start_page")
  const end = text("end_page")
  return {
    library,
    passages: passagesOf(knowledgeRows),
    hit: {
      identifier: text("identifier", "source_doc_id", "doc_id", "id"),
      title,
      ...(row["title_is_file_name"] === true && { isFileName: true }),
      ...(row["is_pdf"] === false && { isPdf: false }),
      marked: "",
      snippets: [],
      authors: textsOf(row["author"] ?? row["authors"]),
      journal: text("journal", "venue"),
      publisher: text("publisher"),
      ...(typeof year === "number" && { year }),
      types: textsOf(row["doc_type"]),
      collection: collectionOf(row),
      doi: text("doi"),
      volume: text("volume"),
      issue: text("issue"),
      pages: start && end ? `${start}-${end}` : start
    }
  }
}

const collectionOf = (row: JsonRecord) => textsOf([row["collection_id"], row["kb_id"]])[0] ?? ""

/** Two searches may have found the same passage. What was read without a search may contain the words of any. */
function passagesOf(rows: CitationSource["rows"]): KnowledgeSnippet[] {
  const queries = rows.map(({ query }) => query)
  const found = rows.flatMap(({ record, query }) => textsOf(record["content"]).map((text) => ({ text, record, query })))
  return [...Map.groupBy(found, ({ text }) => text)].map(([text, duplicates]) => {
    const ownQueries = duplicates.flatMap(({ query }) => query || queries)
    const page = duplicates.map(({ record }) => record["page"]).find((value) => typeof value === "number")
    return { text: highlightMatches(text, ownQueries), page }
  })
}

/** Values can be numbers or strings, single or in an array, depending on the service. */
const textsOf = (value: unknown) =>
  [value]
    .flat()
    .flatMap((each) => (typeof each === "string" || typeof each === "number" ? String(each).trim() || [] : []))
