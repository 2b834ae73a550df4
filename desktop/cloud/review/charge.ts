// What a review has cost.

import type { ManuscriptReviewRecord, ReviewBilling } from "#common/cloud/review.ts"
import { recordsOf, resourceRows } from "#desktop/cloud/answer.ts"
import { billingTotal } from "#desktop/cloud/billing/total.ts"
import { ecosystem } from "#desktop/cloud/capability/call.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

type Reviewed = Pick<ManuscriptReviewRecord, "projectID" | "taskID" | "accountID">

/** The reviews that the product has made of a project's files. */
export async function reviewTasks(cloud: Cloud, { projectID, accountID: userID }: Reviewed) {
  const answer = await ecosystem(cloud, "orrinford.history", { project_id: projectID }, { userID })
  return recordsOf(resourceRows(answer, "tasks", "items"))
}

/** "pending" for as long as the amount is not confirmed, so that it is asked for again. */
export async function reviewBilling(cloud: Cloud, record: Reviewed): Promise<ReviewBilling> {
  const tasks = await reviewTasks(cloud, record).catch((error: unknown) => {
    console.warn("The charge of a review could not be read", error)
    return []
  })
  const [task, twin] = tasks.filter(({ id }) => id === record.taskID)
  const coins =
    task && !twin
      ? billingTotal(
          [],
          [{ product: "orrinford", task_id: record.taskID, task_status: task["status"], billing: task["billing"] }]
        ).products
      : null
  return { coins_charged: coins, billing_status: coins === null ? "pending" : "settled" }
}
