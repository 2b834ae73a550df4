// Accepts or rejects edits that the agent has proposed.

import { isUUID, recordOf } from "#common/json.ts"
import type { EditSelection, ReviewAction } from "#common/latex/records.ts"
import { messageText } from "#common/native/message-text.ts"
import { latexProject, mayWrite, projectRoute } from "#desktop/cloud/latex/project.ts"
import { withoutReverted } from "#desktop/cloud/latex/reverted-edits.ts"
import { request } from "#desktop/cloud/request/request.ts"
import { signedInUser } from "#desktop/cloud/session/guard.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

interface Review {
  selection: EditSelection
  action: ReviewAction
  accountID?: string | undefined
  /** Set when smart approval decides instead of the user. `allowed` checks whether it is still switched on. */
  automatic?: { signal: AbortSignal; allowed: () => Promise<boolean> }
}

const MAX_BATCH_ID_LENGTH = 200
const TIMEOUT_MS = 60_000

export async function reviewLatexEdits(cloud: Cloud, projectID: string, review: Review) {
  const { selection, action, accountID, automatic } = review
  // Both values end up in the request path, so they are checked before anything is sent.
  if (!isUUID(projectID) || !isReviewAction(action)) throw new Error("修改审阅请求无效")
  const choice = payloadOf(selection)
  // For a decision by the user, `automatic` is undefined and so is the signal: only smart approval
  // can be cancelled.
  const call = { userID: await signedInUser(cloud, accountID), signal: automatic?.signal }
  if (!mayWrite(await latexProject(cloud, projectID, call))) throw new Error("项目没有审阅权限")
  // Asked after the sign-in and project lookups, because smart approval may be switched off while
  // they run.
  if (automatic && !(await automatic.allowed())) throw new Error("智能审批已关闭，修改仍待接受")

  // A batch is dropped whole if one of its edits was reverted, while single edits are dropped one
  // by one: of the ids a and b with b reverted, only a is sent.
  const payload = await withoutReverted(cloud, choice)
  if (!payload) return { errors: [messageText("local.editGone")] }
  const route = `${projectRoute(projectID)}/pending-edits/${action}`
  // The listings are also cleared after a failure, since a request that timed out may still have
  // changed files.
  return request(cloud, "POST", route, { ...call, payload, timeoutMs: TIMEOUT_MS }).finally(() =>
    cloud.latexListings.clear()
  )
}

export const isReviewAction = (value: unknown): value is ReviewAction => value === "accept" || value === "reject"

/**
 * Exactly one of the two fields may be present; giving both, or neither, throws. An empty list or
 * a blank id throws too, and repeated ids are sent once: a, a, b becomes a, b.
 */
function payloadOf(selection: EditSelection): { batch_id: string } | { edit_ids: string[] } {
  const { batchID, editIDs } = recordOf(selection)
  if (editIDs === undefined && isFilled(batchID) && batchID.length <= MAX_BATCH_ID_LENGTH) return { batch_id: batchID }
  if (batchID === undefined && Array.isArray(editIDs) && editIDs.length > 0 && editIDs.every(isFilled))
    return { edit_ids: [...new Set(editIDs)] }
  throw new Error("必须指定一个批次或明确的修改编号")
}

const isFilled = (value: unknown): value is string => typeof value === "string" && value.trim() !== ""
