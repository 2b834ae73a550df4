// The knowledge base on this computer: the documents that she has collected, made searchable.

import type { Database } from "../storage/database.ts"
import { createDocuments } from "./documents.ts"
import { createIntake } from "./intake.ts"
import { createOriginals } from "./originals.ts"
import { createSearch } from "./search/search.ts"

export type Knowledge = ReturnType<typeof openKnowledge>

export function openKnowledge(directory: string, database: Database) {
  const documents = createDocuments(database)
  const originals = createOriginals(directory, documents.hashes)
  return { documents, originals, search: createSearch(database), intake: createIntake(documents, originals) }
}
