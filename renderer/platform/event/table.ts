// The window events between the conversation and the workbench around it, by name, with the type of their detail.

import type { PermissionRequest } from "#common/records/permission.ts"
import type {
  KnowledgeReference,
  LatexCompileFixRequest,
  LatexQuotedSelection,
  WordInput
} from "#renderer/platform/event/handoff.ts"
import type {
  ConversationInput,
  ConversationRecorder,
  CreatedSession,
  Preparation,
  PreparationScope,
  SessionFileActivity,
  ShownConversation
} from "#renderer/platform/event/session.ts"
import type { ScholarOpenEvent, ToolModule, ToolProgressEvent, ToolResultEvent } from "#renderer/platform/event/tool.ts"

/** Events without a reply. */
export interface WindowEvents {
  // These three are sent in this order when a draft becomes a session.
  "quorvel:session-prepare": PreparationScope & { register(preparation: Preparation): void }
  "quorvel:session-created": CreatedSession
  "quorvel:session-changed": ShownConversation
  /** The visible page replies synchronously with "quorvel:session-changed". */
  "quorvel:session-scope-request": void
  /** Undefined while no session is shown. */
  "quorvel:session-files": SessionFileActivity | undefined
  /** The visible page replies synchronously with "quorvel:session-files". */
  "quorvel:session-files-request": void

  "quorvel:tool-progress": ToolProgressEvent
  "quorvel:tool-result": ToolResultEvent
  "quorvel:scholar-open": ScholarOpenEvent
  /** A command of the agent's browser tool is waiting for a window to claim it. */
  "quorvel:browser-request": { id: string; sessionID?: string | undefined }
  "quorvel:open-project": { module: ToolModule; id: string; docType?: string | undefined }
  /** Work on a module has ended, such as a compilation. */
  "quorvel:tool-end": { module: ToolModule }
  /** Proposed edits have been accepted, rejected, or taken back with their message. */
  "quorvel:latex-review-resolved": { projectID?: string; accountID?: string }
  /** The list of visited documents has changed. */
  "quorvel:documents-recents": void

  /** A command in a terminal has stopped writing output, and may have changed files. */
  "quorvel:terminal-rest": void

  "quorvel:conversation-recorder": ConversationRecorder
  "quorvel:conversation-recorder-remove": ConversationRecorder
  "quorvel:choose-project": { directory?: string | undefined }
  "quorvel:prompt-example": string

  "quorvel:approval-mode": { serverURL: string; sessionID: string; directory: string; enabled: boolean }
  "quorvel:approval-started": PermissionRequest
  "quorvel:approval-updated": PermissionRequest | { sessionID: string } | undefined
}

/** Events that a single receiver handles, by setting `handled` in the detail. */
export interface WindowRequests {
  "quorvel:conversation-input": { input: ConversationInput }
  "quorvel:scholar-interject": { text: string }
  "quorvel:latex-selection": { selection: LatexQuotedSelection }
  "quorvel:knowledge-reference": { reference: KnowledgeReference }
  "quorvel:word-input": WordInput
  "quorvel:latex-compile-fix": LatexCompileFixRequest
}

export interface Handled {
  /** False leaves the request to another receiver. A promise reports the outcome; the user sees its error. */
  handled?: boolean | Promise<boolean> | undefined
}
