// Full-text search in the passages. It compares words, not meaning.

import { parseQuery, type SearchQuery } from "#common/search/query.ts"
import { toFtsQuery } from "#desktop/local/knowledge/search/words.ts"
import { PASSAGE_BITS } from "#desktop/local/knowledge/tables.ts"
import type { Database } from "#desktop/local/storage/database.ts"

interface Scope {
  baseIDs: readonly string[]
  /** If given, only these documents are searched. */
  documentIDs?: readonly string[] | undefined
}

interface FoundPassage {
  documentID: string
  baseID: string
  name: string
  /** See `Document.work`. */
  work: string | null
  page: number | null
  start: number
  text: string
}

interface Total {
  /** The number of all results, not only of this page. */
  total: number
}

const MAX_SNIPPETS = 3
/** How much less each further passage of a document counts, so that its best ones don't hide other documents. */
const REPETITION = 0.2
/** All matching passages. A word in the title counts four times as much as one in the text. */
const HITS = `
  hit AS MATERIALIZED (
    SELECT rowid AS id, rowid >> ${PASSAGE_BITS} AS document,
      bm25(knowledge_index, 4, 1) AS rank, bm25(knowledge_index, 0, 1) AS text_rank
    FROM knowledge_index
    WHERE knowledge_index MATCH :match AND rowid >> ${PASSAGE_BITS} IN (
      SELECT sequence FROM knowledge_document
      WHERE status = 'success' AND base_id IN (SELECT value FROM json_each(:baseIDs))
        AND (:documentIDs IS NULL OR id IN (SELECT value FROM json_each(:documentIDs)))
    )
  )`
const RESULT_COLUMNS = "document.id AS documentID, base_id AS baseID, name, work, page, text, total"

export function createSearch(database: Database) {
  const parametersOf = (parsedQuery: SearchQuery, { baseIDs, documentIDs }: Scope) => ({
    match: toFtsQuery(parsedQuery),
    baseIDs: JSON.stringify(baseIDs),
    documentIDs: documentIDs ? JSON.stringify(documentIDs) : null
  })

  return {
    /**
     * Finds passages. A match in the title matches all passages of the document, so a document without matches in its
     * text gets only its first passage.
     */
    passages(query: string, scope: Scope, limit: number) {
      const parsedQuery = parseQuery(query)
      const passages = database.all<FoundPassage & Total>(
        `WITH ${HITS}, best AS (
           SELECT *, count(*) OVER () AS total,
             rank / (1 + ${REPETITION} * (row_number() OVER (PARTITION BY document ORDER BY rank, id) - 1)) AS weight
           FROM hit
           WHERE text_rank < 0 OR id IN (SELECT min(id) FROM hit GROUP BY document HAVING min(text_rank) = 0)
           ORDER BY weight, id LIMIT :limit
         )
         SELECT ${RESULT_COLUMNS}, start
         FROM best JOIN knowledge_passage USING (id) JOIN knowledge_document document ON sequence = best.document
         ORDER BY weight, best.id`,
        { ...parametersOf(parsedQuery, scope), limit }
      )
      return { phrases: parsedQuery.phrases, total: passages[0]?.total ?? 0, passages }
    },

    /** Finds documents, each with its best passages, or with one passage if only the title matches. */
    documents(query: string, scope: Scope, { offset, limit }: { offset: number; limit: number }) {
      const parsedQuery = parseQuery(query)
      const rows = database.all<Omit<FoundPassage, "start"> & Total>(
        `WITH ${HITS}, best AS (
           SELECT document, min(rank) AS rank, count(*) OVER () AS total
           FROM hit GROUP BY document ORDER BY 2, 1 LIMIT :limit OFFSET :offset
         ), numbered AS (
           SELECT id, document, text_rank, row_number() OVER (PARTITION BY document ORDER BY text_rank, id) AS place
           FROM hit WHERE document IN (SELECT document FROM best)
         )
         SELECT ${RESULT_COLUMNS}
         FROM best JOIN numbered USING (document) JOIN knowledge_passage USING (id)
           JOIN knowledge_document document ON sequence = best.document
         WHERE place = 1 OR (place <= ${MAX_SNIPPETS} AND text_rank < 0) ORDER BY best.rank, sequence, place`,
        { ...parametersOf(parsedQuery, scope), limit, offset }
      )
      const documents = Map.groupBy(rows, ({ documentID }) => documentID)
      return { phrases: parsedQuery.phrases, total: rows[0]?.total ?? 0, documents: [...documents.values()] }
    }
  }
}
