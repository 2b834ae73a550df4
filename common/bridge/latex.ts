// The LaTeX operations of `api.quorvel`. An `unknown` value is the service's own answer, which the page checks;
// the comment names the record that it should be.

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
  /** "document" makes one in a writing project. */
  action: "create" | "rename" | "document"
  /** Unless creating. */
  projectID?: string | undefined
  title: string
  /** For a new LaTeX project. */
  engine?: LatexEngine | undefined
}

const inProject = <Values extends unknown[] = [], Value = unknown, More = unknown>(channel: string) =>
  request<(projectID: string, ...values: Values) => Result<Value, More>>(`quorvel-latex-${channel}`)

export const LATEX_REQUESTS = {
  /** The capability's answer, from which a new project's id is read. */
  "quorvel.manageProject": request<(command: ProjectCommand) => Result<unknown>>("quorvel-manage-project"),

  /** Fewer than `limit` mean the end of the list. */
  "quorvel.latex.projects":
    request<(slice: { offset: number; limit: number }) => Result<LatexProject[]>>("quorvel-latex-projects"),
  "quorvel.latex.project": inProject<[], LatexProject>("project"),
  "quorvel.latex.setMain": inProject<[path: string]>("set-main"),
  "quorvel.latex.updateEngine": inProject<[engine: LatexEngine]>("update-engine"),
  /** Asks the user where to. */
  "quorvel.latex.exportProject": inProject<[format: LatexExportFormat], { cancelled: boolean }>("export-project"),
  "quorvel.latex.deleteProject": inProject<[accountID: string]>("delete-project"),
  "quorvel.latex.trashedProjects": request<(accountID: string) => Result<TrashedLatexProject[]>>(
    "quorvel-latex-trashed-projects"
  ),
  "quorvel.latex.restoreProject": inProject<[accountID: string]>("restore-project"),
  "quorvel.latex.purgeProject": inProject<[accountID: string]>("purge-project"),

  "quorvel.latex.files": inProject<[], LatexFile[]>("files"),
  /** `LatexFileContent`. With local services an asset's address is http on loopback. */
  "quorvel.latex.read": inProject<[path: string]>("read"),
  /** The bytes of a file that is no text, up to 32 MiB. */
  "quorvel.latex.asset": inProject<[path: string], Uint8Array<ArrayBuffer>>("asset"),
  /** `{version}`, as it is stored now. */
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
  /** A ticket serves one connection: its token expires. */
  "quorvel.latex.collaboration":
    request<(fileID: string) => Result<CollaborationTicket>>("quorvel-latex-collaboration"),

  /** `{job_id}` */
  "quorvel.latex.compile": inProject<[mainFile?: string]>("compile"),
  /** `LatexJob[]`, in any order. */
  "quorvel.latex.status": inProject("status"),
  /** A text, or `LatexLog`. */
  "quorvel.latex.log": inProject<[jobID: string]>("log"),
  "quorvel.latex.cancelCompile": inProject<[jobID: string], { status: string }>("cancel-compile"),
  /** Of the newest successful job, up to 32 MiB. */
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

  /** Tells the agent which file the conversation shows. Null clears it, and undefined only asks. */
  "quorvel.latex.select":
    request<
      (
        selection: LatexSelection | null | undefined,
        sessionID: string,
        accountID: string
      ) => Result<LatexSelection | null>
    >("quorvel-latex-select")
}
