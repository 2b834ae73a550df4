// A decision of smart approval about a permission request.

import type { ApprovalRecord } from "#common/bridge/approval.ts"

export type ApprovalDecision = Omit<ApprovalRecord, "applied">

/** Returns the decision that leaves the request to the user. */
export const approvalFallback = (requestID: string, reason: string): ApprovalDecision => ({
  requestID,
  decision: "ask_user",
  reason
})
