// Which local files can become documents, and what an import answers.

/** Extensions without their dot. */
export const documentImportFormats = {
  word: ["docx", "md", "markdown", "txt"],
  spreadsheet: ["xlsx", "csv"],
  deck: ["pptx"],
  latex: ["tex", "zip"]
} as const

export type DocumentImportMode = "files" | "latex-folder"

export type DocumentImportResult =
  | ({ status: "complete" } & DocumentImportBatch)
  | { status: "cancelled" | "busy" | "login" | "account-changed" | "unavailable" }

export interface DocumentImportBatch {
  /** `path` is a LaTeX project's main file. */
  documents: { kind: "word" | "latex"; id: string; title: string; path?: string | undefined }[]
  issues: { name: string; detail: string }[]
  /** The names of the files that were not sent. */
  notSubmitted: string[]
}
