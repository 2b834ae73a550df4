// What smart approval has made of a request.

import type { ApprovalRecord } from "#common/bridge/approval.ts"

export type ApprovalDecision = Omit<ApprovalRecord, "applied">

/** Leaves the request to the user. */
export const approvalFallback = (requestID: string, reason: string): ApprovalDecision => ({
  requestID,
  decision: "ask_user",
  reason
})
