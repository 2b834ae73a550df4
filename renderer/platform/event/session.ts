// The data that a conversation's page sends to the workbench.

export interface ShownConversation {
  /** Undefined for a draft. */
  id: string | undefined
  directory: string | undefined
  draftID?: string | undefined
  serverURL?: string | undefined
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
