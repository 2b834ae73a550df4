// The cost of a model call or a product task. These functions return undefined unless the amount is confirmed.

import { type JsonRecord, optionalText, recordOf } from "#common/json.ts"
import { recordsOf, uniqueBy } from "#desktop/cloud/answer.ts"
import { parseAmount } from "#desktop/cloud/billing/amount.ts"

const SETTLED: unknown[] = ["settled", "already_settled", "admin_exempt"]

export const callID = (call: JsonRecord) => optionalText(call["request_id"])

export const uniqueCalls = (calls: readonly JsonRecord[]) =>
  uniqueBy(calls, callID).filter((call) => callID(call) !== undefined)

export const uniqueTasks = (tasks: readonly JsonRecord[]) =>
  uniqueBy(tasks, ({ product, task_id }) => `${product}:${task_id}`)

export function callReceipt(call: JsonRecord) {
  const settlement = recordOf(call["settlement"])
  const items = recordsOf(settlement["settlements"])
  if (call["status"] !== "settled" || settlement["status"] !== "settled" || items.length === 0) return undefined
  const receipt = { net: 0n, refunded: 0n }
  for (const { status, coins_charged, coins_refunded = 0, rounding } of items) {
    const charged = parseAmount(coins_charged)
    const refunded = parseAmount(coins_refunded)
    if (!SETTLED.includes(status) || charged === undefined || refunded === undefined) return undefined
    // The gateway rounds a turn as a whole, so a call may be refunded more than it was charged.
    const roundsTurn = call["source_verified"] === true && rounding === "agent_turn_v1"
    if (refunded > charged && !roundsTurn) return undefined
    receipt.net += charged - refunded
    receipt.refunded += refunded
  }
  return receipt
}

/** The receipt of a task of the writing or the LaTeX product. */
export function productReceipt(task: JsonRecord) {
  if (task["product"] !== "writing" && task["product"] !== "latex") return undefined
  const billing = recordOf(task["billing"])
  if (billing["version"] !== 1 || billing["status"] !== "confirmed" || billing["task_id"] !== task["task_id"])
    return undefined
  const text = parseAmount(billing["charged_text_coins"])
  const image = parseAmount(billing["charged_image_coins"])
  const refunded = parseAmount(billing["refunded_text_coins"])
  const net = parseAmount(billing["net_coins"])
  if (text === undefined || image === undefined || refunded === undefined || net === undefined) return undefined
  return refunded <= text && text + image - refunded === net ? { text, image, refunded, net } : undefined
}

export function taskAmount(task: JsonRecord) {
  if (task["status"] === "unavailable") return undefined
  if (task["product"] !== "orrinford") return productReceipt(task)?.net
  const { charged_coins, free_trial_applied } = recordOf(task["billing"])
  const charged = parseAmount(charged_coins)
  // The review product also reports zero for tasks that it has not settled yet.
  return charged === 0n && free_trial_applied !== true ? undefined : charged
}
