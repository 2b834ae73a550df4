// The rows of the trash: projects of both kinds, and single writing documents.

import type { WritingDocument } from "#common/bridge/writing.ts"
import { mayEdit } from "#renderer/documents/list/writing.ts"
import type { TrashedProject } from "#renderer/documents/trash/projects.ts"
import { type DocumentKind, type DocumentType, typeOf } from "#renderer/documents/types.ts"

export interface TrashItem extends TrashedProject {
  /** A single document can be restored, but not purged. */
  source: DocumentKind | "document"
  /** Empty for a writing project until its documents are loaded. */
  formats: DocumentType[]
  restoreDisabled?: boolean
}

export const trashKey = ({ source, id }: TrashItem) => `${source}:${id}`

export const documentItem = (document: WritingDocument, deletedAt: string, role: string | undefined): TrashItem => ({
  source: "document",
  id: document.id,
  name: document.title,
  deleted_at: deletedAt,
  formats: [typeOf(document)],
  restoreDisabled: !mayEdit(role)
})
