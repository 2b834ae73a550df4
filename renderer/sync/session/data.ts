import { unwrap } from "solid-js/store"
import type { Message, Part } from "#common/records/message.ts"
import type { PermissionRequest } from "#common/records/permission.ts"
import type { QuestionRequest } from "#common/records/question.ts"
import type { FileDiff, Session, SessionStatus, SetBack, Todo } from "#common/records/session.ts"

/** The loaded sessions of a server. The keys are session ids, except where noted. */
export interface SessionData {
  readonly info: Record<string, Session>
  /** Sorted with `compareMessages`. Undefined until a page is loaded or a prompt is sent. */
  readonly message: Record<string, Message[]>
  /** By message id, sorted by id. */
  readonly part: Record<string, Part[]>
  /** The current texts of streaming parts, by part id. `readPartText` reads them. */
  readonly part_text_accum_delta: Record<string, string>
  /** Increases with every change of a conversation, except text deltas. Tracked by `readConversation`. */
  readonly revision: Record<string, number>
  /** Sessions without an entry are idle. */
  readonly session_status: Record<string, SessionStatus>
  readonly session_diff: Record<string, FileDiff[]>
  readonly set_back: Record<string, SetBack[]>
  readonly todo: Record<string, Todo[]>
  readonly permission: Record<string, PermissionRequest[]>
  readonly question: Record<string, QuestionRequest[]>
}

export type UpdateSessions = (change: (draft: SessionData) => void) => void

export const emptySessionData = (): SessionData => ({
  info: {},
  message: {},
  part: {},
  part_text_accum_delta: {},
  revision: {},
  session_status: {},
  session_diff: {},
  set_back: {},
  todo: {},
  permission: {},
  question: {}
})

export interface Conversation {
  messages: readonly Message[]
  parts: Readonly<Record<string, readonly Part[]>>
}

/**
 * Returns a conversation as plain objects, and tracks a single signal instead of one for each field. The lists are
 * changed in place, so a memo that returns them never seems to change.
 */
export function readConversation(
  data: Pick<SessionData, "message" | "part" | "revision">,
  sessionID = ""
): Conversation {
  void data.revision[sessionID]
  return { messages: unwrap(data.message)[sessionID] ?? [], parts: unwrap(data.part) }
}

/** Returns the current text of a part. A delta only updates the readers of this text. */
export const readPartText = (streams: Readonly<Record<string, string>> | undefined, part: Part) =>
  streams?.[part.id] ?? ("text" in part ? part.text : "")

/** Parts that are only used by the server, and never shown. */
export const SKIP_PARTS: ReadonlySet<Part["type"]> = new Set(["step-start", "step-finish", "patch"])
