// Smart approval answers the agent's permission requests of one session for the user, once the user has switched it on.

import { scoped } from "#common/bridge/row.ts"

export interface ApprovalState {
  enabled: boolean
  /** Oldest first. */
  records: ApprovalRecord[]
}

export interface ApprovalRecord {
  requestID: string
  decision: "approve_once" | "ask_user" | "deny"
  reason: string
  /** Whether the agent server has received the answer. */
  applied: boolean
}

export const APPROVAL_REQUESTS = {
  "quorvel.approval.state": scoped<(sessionID: string, directory: string) => ApprovalState>("quorvel-approval-state"),
  "quorvel.approval.setMode":
    scoped<(sessionID: string, directory: string, enabled: boolean) => ApprovalState>("quorvel-approval-mode"),
  /** Returns true if the request was reviewed, whatever the decision. */
  "quorvel.approval.review":
    scoped<(sessionID: string, directory: string, requestID: string) => boolean>("quorvel-approval-review")
}
