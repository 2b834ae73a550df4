// Adds up model calls and product tasks, and tells whether the sum may be too low.

import type { BillingEntry, BillingTotal } from "#common/cloud/billing.ts"
import { type JsonRecord, optionalText, recordOf, withoutAbsent } from "#common/json.ts"
import { recordsOf } from "#desktop/cloud/answer.ts"
import { formatAmount, formatKnown, sumKnown } from "#desktop/cloud/billing/amount.ts"
import {
  callID,
  callReceipt,
  productReceipt,
  taskAmount,
  uniqueCalls,
  uniqueTasks
} from "#desktop/cloud/billing/receipt.ts"

type Records = readonly JsonRecord[]

/**
 * Any other non-empty status marks the total as incomplete, even if the task already has an
 * amount.
 */
const FINISHED: unknown[] = ["completed", "done", "succeeded", "failed", "cancelled"]
/** Larger timestamps are not in seconds. */
const MAX_SECONDS = 86_400_000_000

/**
 * The coins are the sum of the known amounts, and "incomplete" warns that more may follow. A call
 * of 1 and a running review of 2 give "3" and true, whereas no records at all give null and false.
 */
export function billingTotal(calls: Records, products: Records, truncated = false): BillingTotal {
  const tasks = uniqueTasks(products)
  const callCoins = callAmounts(calls)
  const taskCoins = tasks.map(taskAmount)
  const amounts = [...callCoins, ...taskCoins]
  return {
    coins: formatKnown(sumKnown(amounts)),
    model: formatKnown(sumKnown(callCoins)),
    products: formatKnown(sumKnown(taskCoins)),
    incomplete:
      truncated ||
      amounts.includes(undefined) ||
      calls.some((call) => callID(call) === undefined) ||
      tasks.some(({ task_status }) => task_status && !FINISHED.includes(task_status))
  }
}

/** A summary for the agent, which also reads the audit itself. */
export function billingSummary(calls: Records, products: Records) {
  // Calls without an id are dropped here, so they appear in neither of the two counts below.
  const amounts = callAmounts(calls)
  // Compares with undefined because a confirmed amount of zero is also a confirmed call.
  const confirmed = amounts.filter((amount) => amount !== undefined).length
  return {
    confirmed_model_coins: formatKnown(sumKnown(amounts)),
    confirmed_model_calls: confirmed,
    model_calls_pending_confirmation: amounts.length - confirmed,
    product_tasks_pending_confirmation: uniqueTasks(products).length,
    hint: "仅汇总当前返回的模型结算回执；产品任务金额单独展示、未合入已确认小计。未知金额不按零计，非整段任务最终总价；后续退款以原产品账单为准。"
  }
}

/**
 * A call without an id gets no entry, yet it still makes billingTotal incomplete.
 */
export const billingEntries = (calls: Records, products: Records) => [
  ...uniqueCalls(calls).map(callEntry),
  ...uniqueTasks(products).flatMap(taskEntry)
]

/**
 * Unknown amounts stay in the list as undefined; billingTotal and billingSummary rely on that to
 * notice them.
 */
const callAmounts = (calls: Records) => uniqueCalls(calls).map((call) => callReceipt(call)?.net)

function callEntry(call: JsonRecord): BillingEntry {
  // Totalling a single call applies the same rules as the full sum, so an entry can't disagree
  // with it.
  const { coins, incomplete } = billingTotal([call], [])
  const receipt = callReceipt(call)
  // The model and the token counts come from the first item only.
  const [item = {}] = recordsOf(call["items"])
  const usage = recordOf(item["usage"])
  const { capability, turn_id } = recordOf(call["billing_context"])
  const { created } = call
  // Below this limit, the milliseconds stay within the range of Date, so toISOString can't throw.
  // NaN fails the comparison too.
  const hasTime = typeof created === "number" && Math.abs(created) < MAX_SECONDS
  const details = withoutAbsent({
    refundedCoins: receipt && formatAmount(receipt.refunded),
    model: optionalText(item["model"]),
    mode: optionalText(call["mode"]),
    capability: (["text", "vision"] as const).find((known) => known === capability),
    sourceVerified: call["source_verified"] === true,
    turnID: optionalText(turn_id),
    createdAt: hasTime ? new Date(created * 1000).toISOString() : undefined,
    inputTokens: tokenCount(usage["prompt_tokens"]),
    outputTokens: tokenCount(usage["completion_tokens"]),
    cachedTokens:
      tokenCount(usage["cached_tokens"]) ?? tokenCount(recordOf(usage["prompt_tokens_details"])["cached_tokens"])
  })
  return { kind: "agent", id: String(call["request_id"]), coins, incomplete, ...details }
}

/**
 * Returns a list so that flatMap can skip tasks of other products or without a text id.
 */
function taskEntry(task: JsonRecord): BillingEntry[] {
  const { product: kind, task_id: id } = task
  if ((kind !== "writing" && kind !== "latex" && kind !== "orrinford") || typeof id !== "string") return []
  const { coins, incomplete } = billingTotal([], [task])
  const receipt = productReceipt(task)
  // Review tasks have no such receipt, so their entries show the coins without a breakdown.
  const details = receipt && {
    textCoins: formatAmount(receipt.text),
    imageCoins: formatAmount(receipt.image),
    refundedCoins: formatAmount(receipt.refunded)
  }
  return [{ kind, id, coins, incomplete, ...details }]
}

/**
 * Zero is a valid count, so a cached count of 0 is kept and the nested details are not consulted.
 * Text such as "2" is rejected.
 */
const tokenCount = (value: unknown) =>
  typeof value === "number" && Number.isSafeInteger(value) && value >= 0 ? value : undefined
