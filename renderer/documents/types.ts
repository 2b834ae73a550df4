// The types of documents, and the filters of the documents home and its trash.

import type { WritingDocument } from "#common/bridge/writing.ts"

/** The service that stores the document. Spreadsheets and decks belong to "word" too. */
export type DocumentKind = "word" | "latex"
export type DocumentType = keyof typeof documentTypes
export type DocumentFilter = (typeof documentFilters)[number]

/** The labels are the same in all languages. */
export const documentTypes = {
  word: { label: "Word", icon: "word" },
  spreadsheet: { label: "Excel", icon: "sheet" },
  deck: { label: "PPT", icon: "deck" },
  latex: { label: "LaTeX", icon: "latex" }
} as const

export const documentFilters = ["all", "word", "spreadsheet", "deck", "latex"] as const

export const typeOf = ({ doc_type }: WritingDocument): DocumentType =>
  doc_type === "spreadsheet" || doc_type === "deck" ? doc_type : "word"

export const matchesFilter = (filter: DocumentFilter, type: DocumentType) => filter === "all" || filter === type

export const showsKind = (filter: DocumentFilter, kind: DocumentKind) =>
  filter === "all" || (filter === "latex") === (kind === "latex")

export const typeLabel = (types: readonly DocumentType[]) =>
  [...new Set(types)].map((type) => documentTypes[type].label).join(" / ")

/** Each icon has a colour variable of the same name. */
export const typeColor = (type: DocumentType) => ({ color: `var(--qv-kind-${documentTypes[type].icon})` })

export const documentKey = ({ kind, id }: { kind: DocumentKind; id: string }) => `${kind}:${id}`

export const containsQuery = (text: string, query: string) => text.toLowerCase().includes(query.trim().toLowerCase())
