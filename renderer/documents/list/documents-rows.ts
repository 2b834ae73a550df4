// Merges writing and LaTeX projects into one list, and applies the filter and the search to it.

import type { WritingDocument, WritingProject } from "#common/bridge/writing.ts"
import type { LatexProject } from "#common/latex/records.ts"
import { timeMs } from "#renderer/documents/time.ts"
import {
  containsQuery,
  type DocumentFilter,
  documentKey,
  type DocumentKind,
  matchesFilter,
  showsKind,
  typeOf
} from "#renderer/documents/types.ts"

export interface DocumentProjectRow {
  kind: DocumentKind
  /** Empty for the row that collects the documents without a project. */
  id: string
  title: string
  updated: string | null | undefined
  role?: string | undefined
  count?: number | undefined
  documents: WritingDocument[]
}

/** Returns the rows, newest first. */
export function documentProjects(
  lists: { word: WritingProject[]; latex: LatexProject[]; documents: WritingDocument[] },
  ungroupedTitle: string
) {
  const byProject = Map.groupBy(lists.documents, (document) => document.project_id ?? "")
  const rows = [
    ...lists.word.map((project) => writingRow(project, byProject.get(project.id) ?? [])),
    ...lists.latex.map(latexRow)
  ]
  const ungrouped = byProject.get("")
  if (ungrouped) rows.push(ungroupedRow(ungrouped, ungroupedTitle))
  return rows.sort((a, b) => timeMs(b.updated) - timeMs(a.updated) || documentKey(a).localeCompare(documentKey(b)))
}

/** A project whose own title matches keeps all its documents. Otherwise only the matching documents remain. */
export function filterRow(row: DocumentProjectRow, filter: DocumentFilter, query: string): DocumentProjectRow[] {
  if (!showsKind(filter, row.kind)) return []
  const matchesTitle = containsQuery(row.title, query)
  const ofType = row.documents.filter((document) => matchesFilter(filter, typeOf(document)))
  const documents = ofType.filter(({ title }) => matchesTitle || containsQuery(title, query))
  const isMatchingEmptyProject = matchesTitle && row.documents.length === 0 && matchesFilter(filter, row.kind)
  return documents.length > 0 || isMatchingEmptyProject ? [{ ...row, documents }] : []
}

const writingRow = (project: WritingProject, documents: WritingDocument[]): DocumentProjectRow => ({
  kind: "word",
  id: project.id,
  title: project.name,
  updated: project.last_doc_updated_at || project.updated_at,
  role: project.my_role,
  count: project.document_count,
  documents
})

const latexRow = ({ id, title, updatedAt, myRole }: LatexProject): DocumentProjectRow => ({
  kind: "latex",
  id,
  title,
  updated: updatedAt,
  role: myRole,
  documents: []
})

function ungroupedRow(documents: WritingDocument[], title: string): DocumentProjectRow {
  const [newest] = documents.toSorted((a, b) => timeMs(b.updated_at) - timeMs(a.updated_at))
  return { kind: "word", id: "", title, updated: newest?.updated_at, count: documents.length, documents }
}
