// The context of the agent's operations on a project, and their shared helpers.

import { randomBytes } from "node:crypto"
import type { ReviewPlace } from "#common/latex/locate.ts"
import type { NativeOperationName } from "#common/latex/native-operations.ts"
import type { LatexJobStatus, LatexLogError, PdfBox, SourcePoint } from "#common/latex/records.ts"
import { messageText } from "#common/native/message-text.ts"
import type { NativeArguments } from "#desktop/cloud/latex/native-schema.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import type { ProjectFile } from "#desktop/local/latex/files/files.ts"
import type { Latex } from "#desktop/local/latex/latex.ts"
import type { Project } from "#desktop/local/latex/projects/projects.ts"

export interface Workspace extends Latex {
  project: Project
  compiles: Compiles
  matches: Matches
  /** The file that the user has open. */
  activePath: string | undefined
  /** The maximum size of a result as JSON. The tool would cut a longer one anywhere, and make it unreadable. */
  budgetBytes: number
}

/** A table of operations. The model reads the descriptions. */
export type Operations<Name extends NativeOperationName, Result> = {
  [Each in Name]: { description: string; run(workspace: Workspace, input: NativeArguments<Each>): Result }
}

export interface TextFile extends ProjectFile {
  text: string
}

export function textFile({ files, project }: Workspace, path: string): TextFile {
  const file = files.get(project.id, plainPath(path))
  if (file.kind !== "text") throw new HttpError("invalid", messageText("local.notText", { path: file.path }))
  return { ...file, text: files.text(file) }
}

/** Returns the file if it has the expected version. Needed for arguments that depend on it, such as line numbers. */
export function currentTextFile(workspace: Workspace, input: { path: string; expected_version: number }) {
  const file = textFile(workspace, input.path)
  if (file.version === input.expected_version) return file
  throw new HttpError("conflict", messageText("local.fileChanged", { path: file.path }))
}

/** Removes "./", which models often put before a path. */
export const plainPath = (path: string) => path.trim().replace(/^(\.[/\\])+/, "")

export const jsonBytes = (value: unknown) => Buffer.byteLength(JSON.stringify(value))

/** Returns the first rows that fit into the budget. */
export function fitRows<Row>(rows: readonly Row[], budgetBytes: number) {
  let remainingBytes = budgetBytes
  const cut = rows.findIndex((row) => (remainingBytes -= jsonBytes(row) + 1) < 0)
  return { rows: cut < 0 ? rows : rows.slice(0, cut), truncated: cut >= 0 }
}

/** The part of the compiler that the operations use. */
export interface Compiles {
  /** Undefined if the project was never compiled. */
  newestReport(projectID: string): CompileReport | undefined | Promise<CompileReport | undefined>
  /** Null if the line has no output in the PDF. Throws if the job has no PDF. */
  pdfPlaceOf(projectID: string, jobID: string, point: SourcePoint): PdfBox | null | Promise<PdfBox | null>
}

interface CompileReport {
  job_id: string
  status: LatexJobStatus
  error_message?: string | null | undefined
  errors: readonly LatexLogError[]
}

/** The matches of earlier searches, so that the agent can name a place without counting characters. Kept in memory. */
type Matches = ReturnType<typeof createMatches>

interface Match {
  fileID: string
  place: ReviewPlace
}

const MAX_MATCHES = 5000

export function createMatches() {
  const matches = new Map<string, Match>()
  return {
    get: (id: string) => matches.get(id),
    add(match: Match) {
      const id = `lm_${randomBytes(16).toString("hex")}`
      // Copies the strings. In V8, a slice keeps the whole text of the file in memory.
      matches.set(id, structuredClone(match))
      const [oldest] = matches.keys()
      if (oldest && matches.size > MAX_MATCHES) matches.delete(oldest)
      return id
    }
  }
}
