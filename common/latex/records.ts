// Data of the LaTeX service: projects, files, compile jobs and suggested edits. Members in camel case were validated by
// the client, those in snake case are as the service sends them.

export const LATEX_ROLES = ["owner", "editor", "viewer"] as const
type LatexRole = (typeof LATEX_ROLES)[number]

export interface LatexProject {
  id: string
  title: string
  /** Empty if the service sends none. */
  engine: string
  mainFile?: string
  updatedAt?: string
  myRole?: LatexRole
}

export interface TrashedLatexProject extends LatexProject {
  deletedAt: string
  /** Null if the project is kept until the user deletes it. */
  purgeAt?: string | null
  retentionDays?: number | null
}

export interface LatexFile {
  id: string
  path: string
  name: string
  version?: number
  mimeType?: string
  directory?: true
}

/** A text file has `content`, an asset has `storage_url`, and a folder has neither. */
export interface LatexFileContent {
  id?: string
  path?: string
  version?: number
  content?: string | null
  storage_url?: string | null
  mime_type?: string | null
  is_directory?: boolean
}

/** The number of entries on a page of deleted files. */
export const LATEX_TRASH_PAGE_SIZE = 100

export interface TrashedLatexFile {
  id: string
  path: string
  purge_at?: string | null
}

/** The file that is open beside a conversation. */
export interface LatexSelection {
  projectID: string
  path: string
}

export interface LatexUpload {
  path: string
  name: string
  mimeType: string
  bytes: Uint8Array<ArrayBuffer>
}

/** An existing file is never overwritten. */
export interface TransferReceipt {
  path: string
  outcome: "created" | "exists"
}

export type LatexExportFormat = "pdf" | "zip"

export type LatexJobStatus = "queued" | "compiling" | "success" | "failed" | "cancelled"

export interface LatexJob {
  id: string
  status: LatexJobStatus
  error_message?: string | null
  created_at?: string | null
  finished_at?: string | null
  pdf_url?: string | null
  /** False if the PDF was deleted to save space. */
  artifact_available?: boolean
  artifacts_deleted_at?: string | null
}

export interface LatexLog {
  log_text?: string | null
  error_message?: string | null
  errors?: LatexLogError[]
}

export interface LatexLogError {
  file?: string | null
  line?: number | null
  message: string
}

/** A position in PDF units from the top left corner of the page. Pages are counted from 1. */
export interface PdfPoint {
  page: number
  x: number
  y: number
}

/** `y` is the baseline. The box extends upwards from it by `height`. */
export interface PdfBox extends PdfPoint {
  width: number
  height: number
}

export interface SourcePoint {
  file: string
  line: number
}

export interface PendingBatch {
  batch_id: string
  rationale?: string | null
  actions: PendingAction[]
}

/** Offsets are in code points. */
export interface PendingAction {
  id?: string
  pending_edit_id?: string
  latex_file_path: string
  kind: string
  start?: number | null
  end?: number | null
  old_text?: string | null
  new_text?: string | null
  content?: string | null
  anchor_before?: string | null
  anchor_after?: string | null
  expected_version?: number | null
  rationale?: string | null
  applied?: boolean
  status?: string
}

export type EditSelection = { batchID: string } | { editIDs: readonly string[] }

export type ReviewAction = "accept" | "reject"

export interface ReviewOutcome {
  accepted?: string[]
  rejected?: string[]
  errors?: string[]
  stale?: { id: string; reason?: string }[]
  /**
   * The files that the review has changed. With `collab` "applied", editors receive the change through the shared text.
   */
  files?: { path: string; content: string; version: number; collab?: string }[]
  compile_after_apply?: boolean
  compile_main_file?: string | null
}

export interface CollaborationTicket {
  url: string
  token: string
  userID: string
  fileID: string
}
