import { unwrap } from "solid-js/store"
import type { Message, Part } from "#common/message.ts"
import type { PermissionRequest } from "#common/permission.ts"
import type { QuestionRequest } from "#common/question.ts"
import type { FileDiff, Session, SessionStatus, Todo } from "#common/session.ts"

/** What a page knows of a server's sessions, by session id unless said otherwise. */
export interface SessionData {
  readonly info: Record<string, Session>
  /** Ordered by `compareMessages`. Absent until a page is loaded or a prompt is sent. */
  readonly message: Record<string, Message[]>
  /** By message id, ordered by id. */
  readonly part: Record<string, Part[]>
  /** By part id: the whole text so far of a part that streams. Read it through `readPartText`. */
  readonly part_text_accum_delta: Record<string, string>
  /** Grows with every change to a conversation but text deltas. Watched by `readConversation`. */
  readonly revision: Record<string, number>
  /** A session without an entry is idle. */
  readonly session_status: Record<string, SessionStatus>
  readonly session_diff: Record<string, FileDiff[]>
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
  todo: {},
  permission: {},
  question: {}
})

export interface Conversation {
  messages: readonly Message[]
  parts: Readonly<Record<string, readonly Part[]>>
}

/**
 * For who looks through a whole conversation: plain records, and one signal in place of one for each field that is read.
 * The lists change in place, so a memo must not answer them themselves.
 */
export function readConversation(
  data: Pick<SessionData, "message" | "part" | "revision">,
  sessionID = ""
): Conversation {
  void data.revision[sessionID]
  return { messages: unwrap(data.message)[sessionID] ?? [], parts: unwrap(data.part) }
}

/** The text of a part now. A delta wakes the readers of this one text and nobody else. */
export const readPartText = (streams: Readonly<Record<string, string>> | undefined, part: Part) =>
  streams?.[part.id] ?? ("text" in part ? part.text : "")

/** Bookkeeping of the server that no view draws. */
export const SKIP_PARTS: ReadonlySet<Part["type"]> = new Set(["step-start", "step-finish", "patch"])
