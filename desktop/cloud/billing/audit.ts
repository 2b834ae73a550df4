// Reads the gateway's record of a conversation's model calls, and the bills of the product tasks that it started.

import { type JsonRecord, recordOf } from "#common/json.ts"
import { recordsOf, resourceRows, uniqueBy } from "#desktop/cloud/answer.ts"
import { callID, uniqueTasks } from "#desktop/cloud/billing/receipt.ts"
import { billingSummary } from "#desktop/cloud/billing/total.ts"
import { ecosystem } from "#desktop/cloud/capability/call.ts"
import { request } from "#desktop/cloud/request/request.ts"
import { runAsOneUser } from "#desktop/cloud/session/guard.ts"
import { type Cloud, endpoint } from "#desktop/cloud/settings.ts"

export const ACCOUNT_CHANGED = "账单账号已切换，请重新查询"

/**
 * The first page counts towards this limit, so an audit makes at most 20 requests for pages.
 */
const MAX_PAGES = 20
const MAX_EXPANDED_TASKS = 20
/** A gateway without paging cuts its lists at this length. */
const UNPAGED_LIMIT = 500

/**
 * Reads the pages, merges their calls and products, and then looks up the bill of each of the
 * first 20 distinct tasks. Fields of the first page that are not replaced below are passed on as
 * they came.
 */
export function billingAudit(cloud: Cloud, gateway: string, sessionID: string) {
  return runAsOneUser(cloud, ACCOUNT_CHANGED, async (userID) => {
    const route = `/billing/audit?session_id=${encodeURIComponent(sessionID)}`
    const options = { base: endpoint(gateway), userID }
    const { first, pages, hasMore } = await readPages(sessionID, (query) =>
      request(cloud, "GET", route + query, options)
    )
    const calls = pages.flatMap((page) => recordsOf(page["calls"]))
    const references = pages.flatMap((page) => recordsOf(page["products"]))
    // A null next_offset still shows that the gateway pages. So 500 calls count as cut without
    // that member, but as complete with next_offset null.
    const isCut = !("next_offset" in first) && Math.max(calls.length, references.length) >= UNPAGED_LIMIT

    const tasks = uniqueTasks(references)
    const lookUp = taskLookup(cloud, userID)
    const products: JsonRecord[] = []
    // The lookups run one after another, and their fields replace those of the same name in the
    // reference.
    for (const task of tasks.slice(0, MAX_EXPANDED_TASKS)) products.push({ ...task, ...(await lookUp(task)) })
    return {
      ...first,
      calls: uniqueBy(calls, callID),
      truncated: hasMore || isCut,
      products,
      products_not_expanded: tasks.length - products.length,
      summary: billingSummary(calls, tasks)
    }
  })
}

/**
 * Follows next_offset until it is absent or null, or until the page limit. Only the first page may
 * omit its session id; a later page without it is rejected.
 */
async function readPages(sessionID: string, read: (query: string) => Promise<unknown>) {
  const first = recordOf(await read(""))
  if ((first["session_id"] ?? sessionID) !== sessionID) throw new Error("账单会话不匹配")
  const pages = [first]
  let offset = 0
  let next = first["next_offset"] ?? null
  while (next !== null && pages.length < MAX_PAGES) {
    // Offsets must grow, or a page could be counted twice. If every page says 5, the first step is
    // accepted and the second fails, since 5 <= 5.
    if (typeof next !== "number" || !Number.isInteger(next) || next <= offset) throw new Error("账单分页异常")
    offset = next
    const page = recordOf(await read(`&offset=${offset}`))
    if (page["session_id"] !== sessionID) throw new Error("账单会话不匹配")
    pages.push(page)
    next = page["next_offset"] ?? null
  }
  return { first, pages, hasMore: next !== null }
}

/** Requests each project or conversation only once, even if several of its tasks are looked up. */
function taskLookup(cloud: Cloud, userID: string) {
  // Holds promises rather than results, so a failed request is also remembered and fails for each
  // task that shares it.
  const answers = new Map<string, Promise<unknown>>()
  async function rowsOf(capability: string, parameters: JsonRecord, id: unknown) {
    const key = JSON.stringify([capability, parameters])
    if (!answers.has(key)) answers.set(key, ecosystem(cloud, capability, parameters, { userID }))
    return recordsOf(resourceRows(await answers.get(key), "tasks", "items")).filter((row) => row["id"] === id)
  }

  async function reviewBill({ project_id, task_id }: JsonRecord) {
    if (typeof project_id !== "string") return { billing: null }
    // Two rows with the task's id are ambiguous, so the bill stays unknown instead of taking
    // either amount.
    const [row, duplicate] = await rowsOf("orrinford.history", { project_id }, task_id)
    return row && !duplicate ? { task_status: row["status"], billing: row["billing"] ?? null } : { billing: null }
  }

  async function writingBill({ conversation_id, task_id }: JsonRecord) {
    if (typeof conversation_id !== "string") return { billing: null }
    // Without a matching row, the empty default leaves the billing null, which later counts as an
    // unknown amount, not as zero.
    const [row = {}] = await rowsOf("writing.tasks", { conversation_id, limit: 500 }, task_id)
    return {
      task_status: row["status"],
      billing: row["billing"] ?? null,
      reported_text_coins: row["text_coins"],
      reported_image_coins: row["image_coins"],
      hint: "产品任务汇总不是完整结算回执，零金额仍可能表示尚未结算"
    }
  }

  // A failed lookup becomes the status "unavailable", for which taskAmount returns undefined. One
  // unreachable product thus leaves the rest of the audit usable.
  return (task: JsonRecord): Promise<JsonRecord> => {
    const isReview = task["product"] === "orrinford" && typeof task["task_id"] === "string"
    return (isReview ? reviewBill(task) : writingBill(task)).catch((error: unknown) => {
      console.warn(`Could not read the bill of task ${task["task_id"]}: ${error}`)
      return { status: "unavailable", hint: "原产品账单查询失败，金额未知" }
    })
  }
}
