// The data that a conversation's page sends to the workbench.

import type { FileContent, ListedFile } from "#common/records/file.ts"

export interface ShownConversation {
  /** Undefined for a draft. */
  id: string | undefined
  directory: string | undefined
  draftID?: string | undefined
  serverURL?: string | undefined
  /** Undefined if `directory` is a folder of this computer. */
  elsewhere?: FolderElsewhere | undefined
}

/** A conversation's folder on another computer, or in a Linux distribution under Windows. */
export interface FolderElsewhere {
  /** The path by which programs of this computer can open the folder, or undefined if only the server can. */
  localPath: string | undefined
  /** The name of the other computer, to tell the user. Undefined for a Linux distribution. */
  computer: string | undefined
  /** Undefined in a plain browser. */
  files: FolderFiles | undefined
}

/** Lists, reads and saves the files of a conversation's folder. All paths are the agent server's. */
export interface FolderFiles {
  /** The newest first. */
  files(directory: string): Promise<readonly ListedFile[]>
  /** Whether the application has created the folder. */
  inspect(directory: string): Promise<{ managed: boolean }>
  read(directory: string, path: string): Promise<FileContent>
  /** Asks the user for a place, and returns false if there is none. */
  save(directory: string, path: string): Promise<boolean | "file-in-use">
  /** Shows the file in the file manager, or the folder itself. */
  reveal?(directory: string, path?: string): Promise<boolean>
}

/** Work that must be done for a new session before its first prompt. If it rejects, the draft remains. */
export type Preparation = (sessionID: string, directory: string) => Promise<unknown>

export interface PreparationScope {
  directory: string
  serverURL: string
  draftID?: string | undefined
  id?: string | undefined
}

export interface CreatedSession {
  id: string
  directory: string
  draftID?: string | undefined
}

/** Which files a session's tools have changed. */
export interface SessionFileActivity {
  /** Identifies the session together with its account, server and directory. */
  key: string
  /** "partial" while older messages remain to be loaded. */
  history: "loading" | "partial" | "complete"
  /** When the oldest loaded message was written. The report is complete from then on. */
  since: number
  /** The paths as the tools reported them, with the time at which each tool ended. */
  written: { path: string; time: number }[]
  /** When shell commands and subagents ran. They may have written any file. */
  runs: { start: number; end: number }[]
}

/** Writes a note with its status into a conversation, and updates it when called again. */
export type ConversationRecord = (status: string) => Promise<void>

export interface ConversationRecorder {
  sessionID: string
  create(text: string): ConversationRecord
}

export interface ConversationInput {
  sessionID: string
  text: string
  hasAttachments: boolean
  record: ConversationRecord
}
