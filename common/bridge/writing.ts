// The operations of `api.quorvel` on documents of the writing product: prose, spreadsheets and slides. They need a
// cloud.

import type { DesktopResult as Result } from "#common/bridge/result.ts"
import { event, forAccount, request } from "#common/bridge/row.ts"
import type { SidebarLabels } from "#common/bridge/tabs.ts"
import type { JsonRecord } from "#common/json.ts"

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
  /** Absent or null if the document belongs to no project. */
  project_id?: string | null
  updated_at?: string | null
  is_archived?: boolean
  /** An archived document with a time of deletion is in the trash. */
  metadata?: { deleted_at?: string | null } | null
}

interface TrashedWritingProject {
  id: string
  name: string
  deleted_at: string
}

/** The arguments of `word.execute` besides `op`, and its results. An `unknown` value is the service's own answer. */
interface WritingOperations {
  capabilities: Operation<object, { projectTrash?: boolean }>

  /** Lists the account's own projects and those shared with it. */
  projects: Operation<object, { projects: WritingProject[] }>
  createProject: Operation<{ name: string }>
  renameProject: Operation<InProject & { name: string }>
  /** Moves the project to the trash. */
  deleteProject: Operation<InProject>
  trashedProjects: Operation<object, { projects: TrashedWritingProject[] }>
  restoreProject: Operation<InProject>
  purgeProject: Operation<InProject>
  /** Makes the conversation `to` use the writing project of the conversation `from`, unless it has one of its own. */
  adoptSessionProject: Operation<{ from: string; to: string }>

  collaborators: Operation<InProject>
  setRole: Operation<InProject & { userID: string; role: string }>
  removeCollaborator: Operation<InProject & { userID: string }>
  shares: Operation<InProject>
  share: Operation<InProject & { role: string }>
  revokeShare: Operation<InProject & { token: string }>
  join: Operation<{ token: string }>

  documents: Operation<{ projectID?: string; includeArchived?: boolean }, { documents: WritingDocument[] }>
  document: Operation<InDocument, { document: WritingDocument; my_role?: string }>
  /** Without `content` the document is blank. Without `projectID` it is created in the project of the conversation. */
  createDocument: Operation<
    { title: string; projectID?: string; sessionID?: string; docType?: string; content?: unknown },
    { document?: { id?: string } }
  >
  patch: Operation<InDocument & { patch: { title?: string } }>
  /** Moves the document to the trash. */
  deleteDocument: Operation<InDocument>
  restoreDocument: Operation<InDocument>

  pending: Operation<InDocument>
  review: Operation<InDocument & WritingReview>
  versions: Operation<InDocument>
  version: Operation<InDocument & { versionID: string }>
  restoreVersion: Operation<InDocument & { versionID: string }>
  createVersion: Operation<InDocument & { label: string }>
  identity: Operation<InDocument>
  snapshots: Operation<InDocument>
  seen: Operation<InDocument>
  changes: Operation<InDocument>

  profiles: Operation<object>
  createProfile: Operation<{ name: string; profile: unknown }>
  patchProfile: Operation<{ profileID: string; name?: string; profile?: unknown }>

  evidence: Operation<InDocument & { query: string; tier?: string }>
  adoptEvidence: Operation<InDocument & { candidate: unknown }>
  extractReferences: Operation<InDocument & { text: string }>
  adoptReferences: Operation<InDocument & { references: unknown }>
}

export type WritingOperation = keyof WritingOperations
export type WritingInput<Op extends WritingOperation> = WritingOperations[Op]["input"]
export type WritingCommand<Op extends WritingOperation = WritingOperation> = {
  [Name in Op]: { op: Name } & WritingInput<Name>
}[Op]

/** Accepts or rejects suggestions of the agent, by batch or by block. */
interface WritingReview {
  action: "accept" | "reject"
  batchID?: string | undefined
  blockIDs?: readonly string[] | undefined
}

/** What a page needs to connect to the collaborative editor of a document. */
export interface WritingTicket {
  url: string
  token: string
  documentID: string
  userID: string
  name: string
  role: unknown
  colorIndex: unknown
}

export interface WritingUpload {
  bytes: Uint8Array<ArrayBuffer>
  name: string
  /** A picture for a conversation instead of a document. */
  image?: boolean
  projectID?: string
}

export type WritingFileFormat = "docx" | "pdf" | "md" | "preview"

/** The document that is open in the writing view of the window. */
export interface WritingSelectionState {
  documentID: string | null
  projectID?: string
  title: string
}

export const WRITING_REQUESTS = {
  "quorvel.word.execute": forAccount<(command: WritingCommand) => Result<unknown>>("quorvel-word-execute"),
  /**
   * Sets the document that the agent works on, for one conversation or, without a session id, for the whole account.
   * Null clears the selection, undefined only reads it. Of several concurrent calls, only the last one takes effect.
   */
  "quorvel.word.select":
    forAccount<(documentID: string | null | undefined, sessionID?: string | null, accountID?: string) => Result<null>>(
      "quorvel-word-select"
    ),
  /** Returns null without a collaboration server. A ticket is for one connection, because its token expires. */
  "quorvel.word.collaboration":
    forAccount<(documentID: string) => Result<WritingTicket | null>>("quorvel-word-collaboration"),
  /** Returns the new document, either directly or as the member `document`. */
  "quorvel.word.upload": forAccount<(file: WritingUpload) => Result<unknown>>("quorvel-word-upload"),
  "quorvel.word.file":
    forAccount<(documentID: string, format: WritingFileFormat) => Result<Uint8Array<ArrayBuffer>>>("quorvel-word-file"),

  "bridge.followWriting":
    request<(labels: SidebarLabels) => WritingSelectionState | undefined>("quorvel-writing-workspace"),
  "quorvel.writing.projects": forAccount<() => Result<{ id: string; name: string }[]>>("quorvel-writing-projects"),
  "quorvel.writing.documents":
    forAccount<(projectID?: string) => Result<{ id: string; title: string }[]>>("quorvel-writing-documents"),
  /** Returns the service's complete record. */
  "quorvel.writing.document": forAccount<(documentID: string) => Result<JsonRecord>>("quorvel-writing-document"),
  "quorvel.writing.select": forAccount<(documentID: string | null) => Result<null>>("quorvel-writing-select"),
  "quorvel.writing.pending": forAccount<(documentID: string) => Result<unknown>>("quorvel-writing-pending"),
  "quorvel.writing.review":
    forAccount<
      (
        documentID: string,
        batchID: string | undefined,
        action: WritingReview["action"],
        blockIDs?: readonly string[]
      ) => Result<unknown>
    >("quorvel-writing-review")
}

export const WRITING_EVENTS = {
  "bridge.onWritingState": event<WritingSelectionState>("quorvel-writing-state")
}

/** Functions of the bridge whose types a row can't express, or which need code besides their row. */
export interface WritingMembers {
  "quorvel.word.execute": <Op extends WritingOperation>(
    command: WritingCommand<Op>
  ) => Promise<Result<WritingOperations[Op]["answer"]>>
  /**
   * Calls `callback` with the current state of the writing view, and after every change. The labels are for the controls
   * that the desktop adds to the view.
   */
  "quorvel.writing.subscribe": (callback: (state: WritingSelectionState) => void, labels: SidebarLabels) => () => void
}

interface Operation<Input, Answer = unknown> {
  input: Input
  answer: Answer
}

interface InProject {
  projectID: string
}

interface InDocument {
  documentID: string
}
