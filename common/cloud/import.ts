// Which local files can be imported, and what an import answers.

export const DOCUMENT_IMPORT_KINDS = ["word", "spreadsheet", "deck", "latex"] as const

type DocumentImportKind = (typeof DOCUMENT_IMPORT_KINDS)[number]

/** Extensions, without the dot. */
export const documentImportFormats: Record<DocumentImportKind, readonly string[]> = {
  word: ["docx", "md", "markdown", "txt"],
  spreadsheet: ["xlsx", "xls", "csv"],
  deck: ["pptx"],
  latex: ["tex", "zip"]
}

export type DocumentImportMode = "files" | "latex-folder"

interface ImportedDocument {
  /** Spreadsheets and slides are "word" too. */
  kind: "word" | "latex"
  id: string
  title: string
  /** A LaTeX project's main file. */
  path?: string
}

export interface DocumentImportBatch {
  documents: ImportedDocument[]
  /** By file name. */
  issues: { name: string; detail: string }[]
  /** The names of the files that were not sent. */
  notSubmitted: string[]
}

export type DocumentImportResult =
  | ({ status: "complete" } & DocumentImportBatch)
  | { status: "cancelled" | "busy" | "login" | "account-changed" | "unavailable" }

/** The extension with its dot, in any case. */
export const documentImportKind = (extension: string) =>
  DOCUMENT_IMPORT_KINDS.find((kind) =>
    documentImportFormats[kind].some((name) => `.${name}` === extension.toLowerCase())
  )
