// Questions to the agents of the cloud. Their answers are pushed to the window that has asked.

import type { DesktopResult as Result } from "#common/bridge/result.ts"
import { event, request } from "#common/bridge/row.ts"

export interface TaskRequest {
  /** Chosen by the caller: 8 to 80 letters, digits, "_" and "-". */
  id: string
  module: "question" | "knowledge"
  prompt: string
  /** The conversation id from an earlier answer. */
  conversationID?: string | undefined
  /** The ids of the knowledge bases to search. */
  collections?: readonly string[] | undefined
}

/** A task that has sent "running" ends with "done", "cancelled" or "failed". A refused task sends no events. */
export type DesktopTaskEvent = { id: string } & (
  | { type: "state"; state: "running" | "cancelled" | "failed" }
  | { type: "state"; state: "done"; conversationID: string }
  | { type: "progress"; label: string }
  | { type: "content"; channel: "answer" | "reasoning"; delta: string }
  /** Sent before "failed". */
  | { type: "error"; message: string; retryable: true }
)

export const TASK_REQUESTS = {
  /** Resolves when the task has ended. */
  "quorvel.tasks.start": request<(task: TaskRequest) => Result<{ conversationID: string }>>("quorvel-task-start"),
  "quorvel.tasks.cancel": request<(id: string) => void>("quorvel-task-cancel")
}

export const TASK_EVENTS = {
  "quorvel.tasks.subscribe": event<DesktopTaskEvent>("quorvel-task")
}
