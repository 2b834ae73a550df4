// The rows of the trash. The writing service can't list trashed documents: they are archived ones with a deletion time.

import type { DesktopResult } from "#common/bridge/result.ts"
import type { WritingDocument } from "#common/bridge/writing.ts"
import { answerOf, type WritingBridge } from "#renderer/documents/bridge.ts"
import { processConcurrently } from "#renderer/documents/list/queue.ts"
import { mayEdit } from "#renderer/documents/list/writing.ts"
import type { TrashedProject } from "#renderer/documents/trash/projects.ts"
import { type DocumentKind, type DocumentType, typeOf } from "#renderer/documents/types.ts"

interface Search {
  /** Resolves when the trashed projects are known. */
  trashedProjects: Promise<readonly { id: string }[]>
  /** Used if the live projects can't be listed. */
  knownProjects: readonly { id: string }[]
  isWanted: () => boolean
  onDocument: (item: TrashItem) => void
  onFormats: (projectID: string, formats: DocumentType[]) => void
}

/** Reports documents and the types in each trashed project as it finds them. Returns false if a request failed. */
export async function findTrashedDocuments(word: WritingBridge, search: Search) {
  let isComplete = true
  async function read<Value>(call: Promise<DesktopResult<Value>>) {
    const answer = await answerOf(call)
    isComplete &&= answer.ok
    return answer.ok && search.isWanted() ? answer.value : undefined
  }

  const readFormats = (projectID: string) => async () => {
    const documents = (await read(word.execute({ op: "documents", projectID })))?.documents
    if (documents) search.onFormats(projectID, documents.length > 0 ? documents.map(typeOf) : ["word"])
  }

  const searchProject = (projectID: string) => async () => {
    const listing = await read(word.execute({ op: "documents", projectID, includeArchived: true }))
    jobs.push(...archivedDocuments(listing).map(checkDocument))
  }

  const checkDocument = (listed: WritingDocument) => async () => {
    const answer = await read(word.execute({ op: "document", documentID: listed.id }))
    const deletedAt = answer?.document.is_archived && answer.document.metadata?.deleted_at
    if (deletedAt && (answer.document.project_id ?? "") === (listed.project_id ?? ""))
      search.onDocument(documentItem(answer.document, deletedAt, answer.my_role))
  }

  const [trashed, live, all] = await Promise.all([
    search.trashedProjects,
    read(word.execute({ op: "projects" })),
    read(word.execute({ op: "documents", includeArchived: true }))
  ])
  const trashedIDs = trashed.map(({ id }) => id)
  const liveIDs = (live?.projects ?? search.knownProjects).map(({ id }) => id).filter((id) => !trashedIDs.includes(id))
  const ungrouped = archivedDocuments(all).filter((document) => !document.project_id)
  const jobs: (() => Promise<void>)[] = [
    ...trashedIDs.map(readFormats),
    ...liveIDs.map(searchProject),
    ...ungrouped.map(checkDocument)
  ]
  await processConcurrently(jobs, search.isWanted, (job) => job())
  return isComplete
}

const archivedDocuments = (listing: { documents: WritingDocument[] } | undefined) =>
  listing?.documents.filter((document) => document.is_archived) ?? []

/** The rows of the trash: projects of both kinds, and single writing documents. */
export interface TrashItem extends TrashedProject {
  /** A single document can be restored, but not purged. */
  source: DocumentKind | "document"
  /** Empty for a writing project until its documents are loaded. */
  formats: DocumentType[]
  restoreDisabled?: boolean
}

export const trashKey = ({ source, id }: TrashItem) => `${source}:${id}`

const documentItem = (document: WritingDocument, deletedAt: string, role: string | undefined): TrashItem => ({
  source: "document",
  id: document.id,
  name: document.title,
  deleted_at: deletedAt,
  formats: [typeOf(document)],
  restoreDisabled: !mayEdit(role)
})
