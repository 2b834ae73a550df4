// The file types that can be imported, and the result of an import.

export const DOCUMENT_IMPORT_KINDS = ["word", "spreadsheet", "deck", "latex"] as const

type DocumentImportKind = (typeof DOCUMENT_IMPORT_KINDS)[number]

/** Extensions, without the dot. */
export const documentImportFormats: Record<DocumentImportKind, readonly string[]> = {
  word: ["docx", "md", "markdown", "txt"],
  spreadsheet: ["xlsx", "xls", "csv"],
  deck: ["pptx"],
  latex: ["tex", "ltx", "zip"]
}

export type DocumentImportMode = "files" | "latex-folder"

interface ImportedDocument {
  /** "word" includes spreadsheets and slides. */
  kind: "word" | "latex"
  id: string
  title: string
  /** Only for "word": the `doc_type` of the service. */
  docType?: string
  /** The main file of a LaTeX project. */
  path?: string
}

interface ImportIssue {
  /** The file's name. */
  name: string
  detail: string
  /** Whether the file may have been imported all the same. `detail` then tells the agent how to find out. */
  isUnconfirmed?: boolean
}

/** What is being imported now. */
export interface DocumentImportProgress {
  /** The name of the file or folder. */
  name: string
  /** A whole number. Undefined while nobody can tell. */
  percent?: number
}

export interface DocumentImportBatch {
  documents: ImportedDocument[]
  issues: ImportIssue[]
  /** The names of the files that were not uploaded. */
  notSubmitted: string[]
}

export type DocumentImportResult =
  | ({ status: "complete" } & DocumentImportBatch)
  | { status: "cancelled" | "busy" | "login" | "account-changed" | "unavailable" }

/** Takes the extension with its dot, in any case. */
export const documentImportKind = (extension: string) =>
  DOCUMENT_IMPORT_KINDS.find((kind) =>
    documentImportFormats[kind].some((name) => `.${name}` === extension.toLowerCase())
  )
