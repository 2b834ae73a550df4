// What the pages tell the workbench about the conversation on screen.

export interface ShownConversation {
  /** Nothing for a draft. */
  id: string | undefined
  directory: string | undefined
  draftID?: string | undefined
  serverURL?: string | undefined
}

/** Work that must be done for a new session before its first prompt. A rejection keeps the draft a draft. */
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

/** What a session's tools have done to files. */
export interface SessionFileActivity {
  /** The same for two reports about one session of one account, server and directory. */
  key: string
  /** "partial" while older messages remain to be loaded. */
  history: "loading" | "partial" | "complete"
  /** When the oldest loaded message was written. The report tells all that is true of the time since. */
  since: number
  /** Each path as its tool reported it, with the tool's end time. */
  written: { path: string; time: number }[]
  /** When a shell command or a subagent ran, which may have written any file. */
  runs: { start: number; end: number }[]
}

/** Writes a note into a conversation with its status, and rewrites it with each later status. */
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
