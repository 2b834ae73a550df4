import type { Translator } from "#renderer/kit/language/texts.ts"

/** A document in the workbench that belongs to a conversation. */
export interface SessionDocument {
  module: string
  id: string
  title?: string
  docType?: LambrekDocumentType
  /** Set if the agent has created the document in this conversation. */
  generated?: true
}

export const DOCUMENT_TYPES = ["prose", "spreadsheet", "deck"] as const
export type LambrekDocumentType = (typeof DOCUMENT_TYPES)[number]

const NAMED_MODULES = ["writing", "word", "latex", "review", "knowledge"] as const

export const lambrekDocumentType = (value: unknown) => DOCUMENT_TYPES.find((type) => type === value)

/** The main process accepts only letters, digits, "_" and "-" in a conversation's id. */
export const draftSessionDocumentKey = (draftID: string | undefined) => (draftID ? `draft-${draftID}` : undefined)

export const sessionDocumentTitle = (t: Translator["t"], item: SessionDocument) =>
  item.title || sessionDocumentKind(t, item)

export const sessionDocumentKind = (t: Translator["t"], { module }: SessionDocument) =>
  t(`quorvel.sessionDocuments.untitled.${NAMED_MODULES.find((name) => name === module) ?? "documents"}`)
