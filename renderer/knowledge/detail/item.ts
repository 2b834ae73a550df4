// What the panel can open.

import type { KnowledgeDocument, KnowledgeHit } from "#common/cloud/knowledge.ts"
import { plainText } from "#renderer/knowledge/paper/markup.ts"
import type { KnowledgeReference } from "#renderer/platform/event/handoff.ts"

export type KnowledgeDetailItem =
  | {
      kind: "hit"
      hit: KnowledgeHit
      passages: readonly Passage[]
      /** The name of its knowledge base. */
      library: string
      /** Its source can be asked for. */
      viewable: boolean
    }
  | { kind: "doc"; doc: KnowledgeDocument; target: KnowledgeDocumentTarget }

export interface Passage {
  /** As the search marks it. */
  text: string
  /** Of the source's file, counting from 1. */
  page?: number | undefined
}

/** Where a document was found. Its text may be read only with the listing page on which it stands. */
export interface KnowledgeDocumentTarget {
  kb: string
  /** Absent at the root. */
  folder: string | undefined
  page: number
  library: string
}

/** As the rows of search and browsing know it. */
export const itemID = (item: KnowledgeDetailItem) => (item.kind === "hit" ? item.hit.identifier : item.doc.id)

export const describeItem = (item: KnowledgeDetailItem) =>
  item.kind === "hit"
    ? {
        work: item.hit,
        title: plainText(item.hit.title),
        library: item.library,
        types: item.hit.types,
        viewable: item.viewable,
        original: { identifier: item.hit.identifier }
      }
    : {
        work: item.doc,
        title: item.doc.name,
        library: item.target.library,
        types: [],
        viewable: item.doc.download,
        original: { kb: item.target.kb, doc: item.doc.id }
      }

/** Nothing for a hit that names no knowledge base: the agent could not read it there. */
export function referenceTo(item: KnowledgeDetailItem): KnowledgeReference | undefined {
  const { title, library } = describeItem(item)
  if (item.kind === "doc") {
    const { kb, folder, page } = item.target
    return { title, library, kb, doc: item.doc.id, ...(folder && { folder }), page }
  }
  const { identifier, collection } = item.hit
  return collection ? { title, library, identifier, collection } : undefined
}
