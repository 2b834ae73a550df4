import type { Translator } from "#renderer/kit/language/texts.ts"

/** A document of the workbench that belongs to a conversation. */
export interface SessionDocument {
  module: string
  id: string
  title?: string
  docType?: LambrekDocumentType
  /** The agent created it in this conversation. */
  generated?: true
}

export const DOCUMENT_TYPES = ["prose", "spreadsheet", "deck"] as const
export type LambrekDocumentType = (typeof DOCUMENT_TYPES)[number]

const NAMED_MODULES = ["writing", "word", "latex", "review", "knowledge"] as const

export const lambrekDocumentType = (value: unknown) => DOCUMENT_TYPES.find((type) => type === value)

/** The main process takes only letters, digits, "_" and "-" as a conversation's id. */
export const draftSessionDocumentKey = (draftID: string | undefined) => (draftID ? `draft-${draftID}` : undefined)

export const sessionDocumentTitle = (t: Translator["t"], item: SessionDocument) =>
  item.title || sessionDocumentKind(t, item)

export const sessionDocumentKind = (t: Translator["t"], { module }: SessionDocument) =>
  t(`quorvel.sessionDocuments.untitled.${NAMED_MODULES.find((name) => name === module) ?? "documents"}`)
