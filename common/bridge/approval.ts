// Smart approval answers the agent's requests of one session in the user's place, where she has switched it on.

import { scoped } from "#common/bridge/row.ts"

export interface ApprovalState {
  enabled: boolean
  /** The oldest first. */
  records: ApprovalRecord[]
}

export interface ApprovalRecord {
  requestID: string
  decision: "approve_once" | "ask_user" | "deny"
  reason: string
  /** The agent server has got the answer. */
  applied: boolean
}

export const APPROVAL_REQUESTS = {
  "quorvel.approval.state": scoped<(sessionID: string, directory: string) => ApprovalState>("quorvel-approval-state"),
  "quorvel.approval.setMode":
    scoped<(sessionID: string, directory: string, enabled: boolean) => ApprovalState>("quorvel-approval-mode"),
  /** True when the request was really reviewed, whatever came of it. */
  "quorvel.approval.review":
    scoped<(sessionID: string, directory: string, requestID: string) => boolean>("quorvel-approval-review")
}
