// Questions to the cloud's agents, whose answers are pushed to the window that asked.

import type { DesktopResult as Result } from "#common/bridge/result.ts"
import { event, request } from "#common/bridge/row.ts"

export interface TaskRequest {
  /** The caller's own, of 8 to 80 letters, digits, "_" and "-". */
  id: string
  module: "question" | "knowledge"
  prompt: string
  /** As an earlier answer named it. */
  conversationID?: string | undefined
  /** The knowledge bases to search. */
  collections?: readonly string[] | undefined
}

/** A task that has pushed "running" ends with "done", "cancelled" or "failed". One that was refused pushes nothing. */
export type DesktopTaskEvent = { id: string } & (
  | { type: "state"; state: "running" | "cancelled" | "failed" }
  | { type: "state"; state: "done"; conversationID: string }
  | { type: "progress"; label: string }
  | { type: "content"; channel: "answer" | "reasoning"; delta: string }
  /** Comes before "failed". */
  | { type: "error"; message: string; retryable: true }
)

export const TASK_REQUESTS = {
  /** Answers when the task has ended. */
  "quorvel.tasks.start": request<(task: TaskRequest) => Result<{ conversationID: string }>>("quorvel-task-start"),
  "quorvel.tasks.cancel": request<(id: string) => void>("quorvel-task-cancel")
}

export const TASK_EVENTS = {
  "quorvel.tasks.subscribe": event<DesktopTaskEvent>("quorvel-task")
}
