// What the documents home calls in the main process, and the records that it gets.

import type { QuorvelApi } from "#common/bridge.ts"
import type { DesktopFailure, DesktopResult } from "#common/bridge/result.ts"
import { failed } from "#renderer/platform/failed.ts"

export interface DocumentsBridge extends Pick<QuorvelApi, "manageProject" | "importDocuments"> {
  latex: Pick<QuorvelApi["latex"], "projects" | "project" | "trashedProjects" | "restoreProject" | "purgeProject">
  /** Without it the home shows nothing of writing documents, spreadsheets and decks. */
  word?: WritingBridge
}

export interface WritingBridge {
  execute<Op extends keyof WritingOperations>(
    command: { op: Op } & WritingOperations[Op]["given"]
  ): Promise<DesktopResult<WritingOperations[Op]["answer"]>>
}

export interface WritingProject {
  id: string
  name: string
  my_role?: string
  updated_at?: string | null
  last_doc_updated_at?: string | null
  document_count?: number
}

export interface WritingDocument {
  id: string
  title: string
  doc_type?: string
  project_id?: string | null
  updated_at?: string | null
  is_archived?: boolean
  metadata?: { deleted_at?: string | null } | null
}

interface WritingOperations {
  capabilities: Operation<unknown, { projectTrash?: boolean }>
  /** The account's own, and those that are shared with it. */
  projects: Operation<unknown, { projects: WritingProject[] }>
  createProject: Operation<{ name: string }>
  renameProject: Operation<{ projectID: string; name: string }>
  deleteProject: Operation<{ projectID: string }>
  trashedProjects: Operation<unknown, { projects: { id: string; name: string; deleted_at: string }[] }>
  restoreProject: Operation<{ projectID: string }>
  purgeProject: Operation<{ projectID: string }>
  join: Operation<{ token: string }>
  documents: Operation<{ projectID?: string; includeArchived?: boolean }, { documents: WritingDocument[] }>
  document: Operation<{ documentID: string }, { document: WritingDocument; my_role?: string }>
  createDocument: Operation<{ title: string; projectID?: string }>
  patch: Operation<{ documentID: string; patch: { title: string } }>
  deleteDocument: Operation<{ documentID: string }>
  restoreDocument: Operation<{ documentID: string }>
}

interface Operation<Given, Answer = unknown> {
  given: Given
  answer: Answer
}

export const UNAVAILABLE: DesktopFailure = { ok: false, code: "unavailable" }

/** A call that is rejected, or that the bridge lacks, is a failure like any other. */
export const answerOf = async <Value>(call: Promise<DesktopResult<Value>> | undefined) =>
  (await call?.catch(failed("ask for the account's documents"))) ?? UNAVAILABLE
