// Moves projects to the trash, restores them, and deletes them for good.

import { isUUID, type JsonRecord, optionalText } from "#common/json.ts"
import type { TrashedLatexProject } from "#common/latex/records.ts"
import { recordsOf } from "#desktop/cloud/answer.ts"
import { latexProject, projectOf, projectRoute } from "#desktop/cloud/latex/project.ts"
import { request } from "#desktop/cloud/request/request.ts"
import { signedInUser } from "#desktop/cloud/session/guard.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

const INVALID_ID = "项目标识不合法"
const MUTATION_TIMEOUT_MS = 30_000

export async function deleteLatexProject(cloud: Cloud, projectID: string, accountID?: string) {
  if (!isUUID(projectID)) throw new Error(INVALID_ID)
  const userID = await signedInUser(cloud, accountID)
  const { id, myRole } = await latexProject(cloud, projectID, { userID })
  // Comparing the id as well makes sure that the role belongs to the project that is about to be
  // deleted.
  if (id !== projectID || myRole !== "owner") throw new Error("仅项目所有者可以删除")
  return request(cloud, "DELETE", projectRoute(projectID), { userID })
}

export async function latexTrashedProjects(cloud: Cloud, accountID?: string) {
  const userID = await signedInUser(cloud, accountID)
  const answer = await request(cloud, "GET", "/latex/trash?limit=200", { userID })
  // Anything but an array is an error, so that a malformed answer isn't shown as an empty trash.
  if (!Array.isArray(answer)) throw new Error("LaTeX 回收站返回格式异常")
  // One LaTeX row that `trashedOf` refuses fails the whole list, and with it restoring and
  // purging. Rows of other kinds are skipped before that check.
  return recordsOf(answer)
    .filter((row) => row["kind"] === "latex")
    .map((row) => trashedOf(row, userID))
}

export const restoreLatexProject = createTrashAction("POST", "restore")
export const purgeLatexProject = createTrashAction("DELETE", "permanent")

/**
 * Builds an action that first looks for the project in the user's trash, so a project that isn't
 * listed there is neither restored nor purged. The resolved user is passed on, which keeps the
 * lookup and the request on one account.
 */
function createTrashAction(method: string, action: string) {
  return async (cloud: Cloud, projectID: string, accountID?: string) => {
    if (!isUUID(projectID)) throw new Error(INVALID_ID)
    const userID = await signedInUser(cloud, accountID)
    const trashed = await latexTrashedProjects(cloud, userID)
    if (!trashed.some(({ id }) => id === projectID)) throw new Error("该 LaTeX 项目不在当前账号回收站中")
    return request(cloud, method, `${projectRoute(projectID)}/${action}`, { userID, timeoutMs: MUTATION_TIMEOUT_MS })
  }
}

function trashedOf(row: JsonRecord, userID: string): TrashedLatexProject {
  // The default applies only to a missing `user_id`, which then counts as the current user. A null
  // is kept and fails the check below.
  const { user_id: owner = userID, purge_at: purgeAt, retention_days: retentionDays } = row
  const deletedAt = optionalText(row["deleted_at"])
  if (!deletedAt || owner !== userID) throw new Error("LaTeX 回收站项目身份异常")
  // A null is kept, but a missing value or one of another type leaves the field out:
  // `retention_days` of "30" gives no `retentionDays`.
  return {
    ...projectOf(row),
    deletedAt,
    ...((purgeAt === null || typeof purgeAt === "string") && { purgeAt }),
    ...((retentionDays === null || typeof retentionDays === "number") && { retentionDays })
  }
}
