// The LaTeX operations of `api.quorvel`. A value of type `unknown` is the service's own answer, which the page
// validates. The comment names the type that it should have.

import type { DesktopResult as Result } from "#common/bridge/result.ts"
import { request } from "#common/bridge/row.ts"
import type { LatexEngine } from "#common/latex/engine.ts"
import type {
  CollaborationTicket,
  EditSelection,
  LatexExportFormat,
  LatexFile,
  LatexProject,
  LatexSelection,
  LatexUpload,
  PdfBox,
  PdfPoint,
  ReviewAction,
  SourcePoint,
  TransferReceipt,
  TrashedLatexProject
} from "#common/latex/records.ts"

export interface ProjectCommand {
  product: "writing" | "latex"
  /** "document" creates a document in a writing project. */
  action: "create" | "rename" | "document"
  /** Required for all actions except "create". */
  projectID?: string | undefined
  title: string
  /** Only for a new LaTeX project. */
  engine?: LatexEngine | undefined
}

const inProject = <Values extends unknown[] = [], Value = unknown, More = unknown>(channel: string) =>
  request<(projectID: string, ...values: Values) => Result<Value, More>>(`quorvel-latex-${channel}`)

export const LATEX_REQUESTS = {
  /** Returns the service's answer, which contains the id of a new project. */
  "quorvel.manageProject": request<(command: ProjectCommand) => Result<unknown>>("quorvel-manage-project"),

  /** The list ends when fewer than `limit` projects are returned. */
  "quorvel.latex.projects":
    request<(slice: { offset: number; limit: number }) => Result<LatexProject[]>>("quorvel-latex-projects"),
  "quorvel.latex.project": inProject<[], LatexProject>("project"),
  "quorvel.latex.setMain": inProject<[path: string]>("set-main"),
  "quorvel.latex.updateEngine": inProject<[engine: LatexEngine]>("update-engine"),
  /** Asks the user where to save the file. */
  "quorvel.latex.exportProject": inProject<[format: LatexExportFormat], { cancelled: boolean }>("export-project"),
  "quorvel.latex.deleteProject": inProject<[accountID: string]>("delete-project"),
  "quorvel.latex.trashedProjects": request<(accountID: string) => Result<TrashedLatexProject[]>>(
    "quorvel-latex-trashed-projects"
  ),
  "quorvel.latex.restoreProject": inProject<[accountID: string]>("restore-project"),
  "quorvel.latex.purgeProject": inProject<[accountID: string]>("purge-project"),

  "quorvel.latex.files": inProject<[], LatexFile[]>("files"),
  /** `LatexFileContent`. With local services, the address of an asset is http on loopback. */
  "quorvel.latex.read": inProject<[path: string]>("read"),
  /** Returns the bytes of a binary file, up to 32 MiB. */
  "quorvel.latex.asset": inProject<[path: string], Uint8Array<ArrayBuffer>>("asset"),
  /** Returns the new version as `{version}`. */
  "quorvel.latex.save": inProject<[path: string, text: string, startedFromVersion: number]>("save"),
  "quorvel.latex.createFile": inProject<[path: string]>("create-file"),
  "quorvel.latex.createFolder": inProject<[path: string, accountID: string], TransferReceipt>("create-folder"),
  "quorvel.latex.uploadFile": inProject<[file: LatexUpload, accountID: string], TransferReceipt>("upload-file"),
  /** `{renamed, path}` */
  "quorvel.latex.renameFile": inProject<[oldPath: string, newPath: string, version?: number]>("rename-file"),
  "quorvel.latex.deleteFile": inProject<[path: string]>("delete-file"),
  /** `{files: TrashedLatexFile[]}` */
  "quorvel.latex.trash": inProject<[offset: number]>("trash"),
  "quorvel.latex.restoreFile": inProject<[fileID: string]>("restore-file"),
  /** Returns a ticket for one connection, because its token expires. */
  "quorvel.latex.collaboration":
    request<(fileID: string) => Result<CollaborationTicket>>("quorvel-latex-collaboration"),

  /** `{job_id}` */
  "quorvel.latex.compile": inProject<[mainFile?: string]>("compile"),
  /** `LatexJob[]`, in any order. */
  "quorvel.latex.status": inProject("status"),
  /** A text, or `LatexLog`. */
  "quorvel.latex.log": inProject<[jobID: string]>("log"),
  "quorvel.latex.cancelCompile": inProject<[jobID: string], { status: string }>("cancel-compile"),
  /** Returns the PDF of the latest successful job, up to 32 MiB. */
  "quorvel.latex.pdf": inProject<[], Uint8Array<ArrayBuffer>, { job?: string }>("pdf"),
  "quorvel.latex.synctex": inProject<[point: PdfPoint, jobID?: string], SourcePoint | null>("synctex"),
  "quorvel.latex.synctexView": inProject<[source: SourcePoint, jobID?: string], PdfBox | null>("synctex-view"),

  /** `{batches: PendingBatch[]}` */
  "quorvel.latex.pending": inProject("pending"),
  /** `ReviewOutcome` */
  "quorvel.latex.reviewEdits":
    inProject<[selection: EditSelection, action: ReviewAction, accountID: string]>("review-edits"),
  /** `ReviewOutcome` */
  "quorvel.latex.review": inProject<[batchID: string, action: ReviewAction]>("review"),

  /** Tells the agent which file is open beside the conversation. Null clears the selection, undefined only reads it. */
  "quorvel.latex.select":
    request<
      (
        selection: LatexSelection | null | undefined,
        sessionID: string,
        accountID: string
      ) => Result<LatexSelection | null>
    >("quorvel-latex-select")
}
