// Takes one review from phase to phase. Every step that costs money or creates something is recorded before it starts,
// and is never repeated: after a failure or a restart, the code asks the product what exists.

import type { ManuscriptReviewRecord, ReviewBilling, ReviewPhase } from "#common/cloud/review.ts"
import { type JsonRecord, optionalText, recordOf } from "#common/json.ts"
import { reviewHasContent } from "#common/review/report.ts"
import { recordsOf, resourceRows } from "#desktop/cloud/answer.ts"
import { billingTotal } from "#desktop/cloud/billing/total.ts"
import { ecosystem } from "#desktop/cloud/capability/call.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { importRejected, messageOf } from "#desktop/cloud/import/failure.ts"
import type { ReviewSource } from "#desktop/cloud/review/manuscript/source.ts"
import { isReviewID, reviewProjects, reviewUploadProgress, uploadReview } from "#desktop/cloud/review/product.ts"
import { GIVE_UP_AFTER_MS } from "#desktop/cloud/review/store.ts"
import { signedInUser } from "#desktop/cloud/session/guard.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

export interface ReviewRun {
  cloud: Cloud
  source: ReviewSource
  /** The stored state of the review. */
  record: ManuscriptReviewRecord
  change: (changes: Partial<ManuscriptReviewRecord>) => Promise<void>
  stop: AbortSignal
}

/** The words that the product uses for the status of a task. */
const SUCCEEDED: unknown[] = ["completed", "success", "succeeded", "done"]
const FAILED: unknown[] = ["failed", "error", "cancelled", "timeout"]
/** A new task may be unknown to some of the product's servers for this long. */
const MISSING_AFTER_MS = 60 * 60 * 1000
/** The tolerance for the difference between this computer's clock and the product's. */
const CLOCK_DIFFERENCE_MS = 10 * 60 * 1000

const STEPS: Record<ReviewPhase, (run: ReviewRun) => Promise<void>> = {
  preparing: uploadManuscript,
  uploading: findUpload,
  parsing: submitWhenParsed,
  submitting: findReview,
  unconfirmed: findReview,
  reviewing: readReport,
  completed: readCharge,
  failed: async () => {}
}

type ReviewIDs = Pick<ManuscriptReviewRecord, "projectID" | "taskID" | "accountID">

/** Runs steps until the phase no longer changes. Throws if the review must wait for its account to sign in. */
export async function advanceReview(run: ReviewRun) {
  let phase: ReviewPhase
  do {
    phase = run.record.phase
    await STEPS[phase](run)
  } while (run.record.phase !== phase && !run.stop.aborted)
}

/** Returns whether a request failed because the sign-in has ended, has changed or is being renewed. */
export const isSignInError = (error: unknown): error is QuorvelError =>
  error instanceof QuorvelError &&
  error.status === undefined &&
  ["login", "account-changed", "locked"].includes(error.code)

async function uploadManuscript(run: ReviewRun) {
  const { cloud, source, change, stop } = run
  const userID = run.record.accountID
  try {
    const { title, file } = await source.readManuscript(cloud, run.record, stop)
    stop.throwIfAborted()
    await change({ phase: "uploading" })
    await uploadReview(cloud, [file], title, {
      userID,
      checkpoint: (ids) => change({ ...ids, phase: ids.parseTaskID ? "parsing" : "uploading" })
    })
  } catch (error) {
    if (stop.aborted || isSignInError(error)) throw error
    // Uploaded files are not reviewed before `submit`, so nothing was charged.
    await fail(run, run.record.phase === "preparing" ? messageOf(error) : "文稿没有完整上传，尚未提交审稿", error)
  }
}

/**
 * The app or the sign-in ended during the upload, and the signed upload addresses are lost. The upload starts again
 * only if it certainly had not created a project.
 */
async function findUpload(run: ReviewRun) {
  const { projectID, accountID: userID, createdAt } = run.record
  const since = Date.parse(createdAt) - CLOCK_DIFFERENCE_MS
  const isOlder = (project: { createdAt: string }) => Date.parse(project.createdAt) < since
  if (!projectID && !isOverdue(createdAt) && (await reviewProjects(run.cloud, { userID })).every(isOlder))
    await run.change({ phase: "preparing" })
  else await fail(run, "文稿的上传中断了，尚未提交审稿")
}

async function submitWhenParsed(run: ReviewRun) {
  const { parseTaskID = "", accountID: userID, createdAt } = run.record
  const { status } = await readTask(reviewUploadProgress(run.cloud, parseTaskID, { userID }), createdAt)
  if (SUCCEEDED.includes(status)) await submit(run)
  else if (FAILED.includes(status) || isOverdue(createdAt)) await fail(run, "审稿服务没能读取文稿，尚未提交审稿")
}

async function submit(run: ReviewRun) {
  const { cloud, change, stop } = run
  const { projectID, goal, accountID: userID } = run.record
  // The agent can also see the project, and may have submitted it already.
  const existingID = await findTaskID(run).catch(() => undefined)
  if (existingID) return change({ phase: "reviewing", taskID: existingID })
  stop.throwIfAborted()
  await signedInUser(cloud, userID, "账号已切换，未提交审稿")
  await change({ phase: "submitting", submittedAt: new Date().toISOString() })
  let answer: unknown
  try {
    answer = await ecosystem(cloud, "orrinford.evaluate", { project_id: projectID, goal }, { userID })
  } catch (error) {
    // Network devices may repeat a request, and then only the repetition is refused.
    const isRepeated = statusOf(error) === 409 && (await findTaskID(run)) !== undefined
    if (importRejected(error) && !isRepeated) return fail(run, "审稿服务没有接受这次审稿，请核对余额和权限", error)
    console.warn("The submission of a review was not confirmed", error)
  }
  const { task_id, id } = recordOf(answer)
  const taskID = task_id ?? id
  await change(isReviewID(taskID) ? { phase: "reviewing", taskID } : { phase: "unconfirmed" })
}

async function findReview(run: ReviewRun) {
  const { phase, createdAt, submittedAt = createdAt } = run.record
  const taskID = await findTaskID(run)
  if (taskID) await run.change({ phase: "reviewing", taskID })
  else if (isOverdue(submittedAt)) await fail(run, "审稿服务没有收到这次审稿")
  else if (phase !== "unconfirmed") await run.change({ phase: "unconfirmed" })
}

/** Returns any review of the project, since the project contains only this manuscript. */
async function findTaskID({ cloud, record }: ReviewRun) {
  if (!record.projectID) return undefined
  const tasks = await reviewTasks(cloud, record).catch((error: unknown) => {
    if (statusOf(error) === 404) return []
    throw error
  })
  return tasks.map(({ id }) => id).find(isReviewID)
}

async function readReport(run: ReviewRun) {
  const { taskID, accountID: userID, createdAt, submittedAt = createdAt } = run.record
  const answer = ecosystem(run.cloud, "orrinford.review_task", { task_id: taskID }, { userID })
  const task = await readTask(answer, submittedAt)
  const report = reportOf(task)
  if (SUCCEEDED.includes(task["status"]) && report) await run.change({ phase: "completed", ...report })
  else if (FAILED.includes(task["status"])) await fail(run, "审稿服务没能完成审稿")
  else if (SUCCEEDED.includes(task["status"]) && isOverdue(submittedAt))
    await fail(run, "审稿已结束，但审稿服务没有给出报告")
}

async function readCharge({ cloud, record, change }: ReviewRun) {
  const billing = await reviewBilling(cloud, record)
  if (billing.billing_status !== record.billing?.billing_status) await change({ billing })
}

async function fail(run: ReviewRun, reason: string, error?: unknown) {
  console.warn(`The review ${run.record.requestID} has failed: ${reason}`, error)
  await run.change({ phase: "failed", reason })
}

/** Returns an empty record if the task can't be read, because the review continues anyway. */
async function readTask(answer: Promise<unknown>, since: string): Promise<JsonRecord> {
  try {
    const task = recordOf(await answer)
    return { ...task, status: optionalText(task["status"])?.toLowerCase() }
  } catch (error) {
    if (isSignInError(error)) throw error
    if (statusOf(error) === 404 && Date.now() - Date.parse(since) > MISSING_AFTER_MS) return { status: "failed" }
    console.warn("The state of a review could not be read", error)
    return {}
  }
}

function reportOf(task: JsonRecord) {
  const result = task["report"] ?? task["result"]
  const report = recordOf(result)
  if (reviewHasContent(report)) return { report }
  const reportMarkdown = optionalText(result) ?? optionalText(task["report_markdown"])
  return reportMarkdown?.trim() ? { reportMarkdown } : undefined
}

const statusOf = (error: unknown) => (error instanceof QuorvelError ? error.status : undefined)

const isOverdue = (since: string) => Date.now() - Date.parse(since) > GIVE_UP_AFTER_MS

/** Returns all reviews of a project's files. */
async function reviewTasks(cloud: Cloud, { projectID, accountID: userID }: ReviewIDs) {
  const answer = await ecosystem(cloud, "orrinford.history", { project_id: projectID }, { userID })
  return recordsOf(resourceRows(answer, "tasks", "items"))
}

/** Returns the charge. The status is "pending" until the amount is confirmed, so that callers ask again. */
async function reviewBilling(cloud: Cloud, record: ReviewIDs): Promise<ReviewBilling> {
  const tasks = await reviewTasks(cloud, record).catch((error: unknown) => {
    console.warn("The charge of a review could not be read", error)
    return []
  })
  const [task, duplicate] = tasks.filter(({ id }) => id === record.taskID)
  const coins =
    task && !duplicate
      ? billingTotal(
          [],
          [{ product: "orrinford", task_id: record.taskID, task_status: task["status"], billing: task["billing"] }]
        ).products
      : null
  return { coins_charged: coins, billing_status: coins === null ? "pending" : "settled" }
}
