// The knowledge base on this computer: the documents that she has collected, made searchable.

import { createDocuments } from "#desktop/local/knowledge/documents.ts"
import { createIntake } from "#desktop/local/knowledge/intake.ts"
import { createOriginals } from "#desktop/local/knowledge/originals.ts"
import { createSearch } from "#desktop/local/knowledge/search/search.ts"
import type { Database } from "#desktop/local/storage/database.ts"

export type Knowledge = ReturnType<typeof openKnowledge>

export function openKnowledge(directory: string, database: Database) {
  const documents = createDocuments(database)
  const originals = createOriginals(directory, documents.hashes)
  return { documents, originals, search: createSearch(database), intake: createIntake(documents, originals) }
}
