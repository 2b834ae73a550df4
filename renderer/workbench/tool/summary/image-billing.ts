// The price of a generated image, or its estimate.

import { isRecord } from "#common/json.ts"
import { localize } from "#renderer/workbench/tool/label.ts"

interface ImageBillingReceipt {
  /** In coins, as a decimal string. Undefined until the payment is settled. */
  charged: string | undefined
  estimated: string | undefined
}

/**
 * Undefined means that none of the three billing fields is present, so `fieldsOf` in generic.ts
 * adds no billing row. Presence counts, not content: `{ cost_coins: null }` still gives a receipt,
 * with both amounts undefined.
 */
export function imageBillingReceipt(value: unknown): ImageBillingReceipt | undefined {
  const fields = ["coins_charged", "cost_coins", "billing_status"]
  if (!isRecord(value) || !fields.some((field) => field in value)) return undefined
  const amount = coinText(value["coins_charged"])
  const status = value["billing_status"]
  const state = typeof status === "string" ? status.trim().toLowerCase() : ""
  // A skipped payment counts as settled only if its amount is zero. Skipped with "0.00" gives
  // `charged` "0"; skipped with 3 leaves it undefined, and the text falls back to the estimate, if
  // there is one.
  const isSettled = state === "settled" || (state === "skipped" && amount === "0")
  return { charged: isSettled ? amount : undefined, estimated: coinText(value["cost_coins"]) }
}

export function imageBillingText(value: unknown, locale: string, running = false) {
  const { charged, estimated } = imageBillingReceipt(value) ?? {}
  // The string "0" is truthy, so this case has to come before the general one.
  if (charged === "0")
    return localize(["No charge (0 coins)", "本次未扣费（0 Varnet币）", "本次未扣費（0 Varnet幣）"], locale)
  if (charged)
    return localize([`${charged} coins charged`, `已扣除 ${charged} Varnet币`, `已扣除 ${charged} Varnet幣`], locale)
  if (estimated)
    return localize(
      [
        `Estimated ${estimated} coins; charge not confirmed`,
        `预计使用 ${estimated} Varnet币，实际扣费待确认`,
        `預計使用 ${estimated} Varnet幣，實際扣費待確認`
      ],
      locale
    )
  return localize(
    running
      ? ["Actual charge shown after generation", "生成完成后显示实际扣费", "產生完成後顯示實際扣費"]
      : ["Charge not confirmed", "扣费金额待确认", "扣費金額待確認"],
    locale
  )
}

/** Converts amounts, which can be numbers or strings with trailing zeros. */
function coinText(value: unknown) {
  // `Number("")` is 0, so a blank string has to be excluded here, or it would read as a free
  // image.
  const isAmount = typeof value === "number" || (typeof value === "string" && value.trim() !== "")
  const amount = isAmount ? Number(value) : NaN
  // Rounds to four decimals; the outer `Number` then drops trailing zeros, so "2.50" becomes
  // "2.5".
  return Number.isFinite(amount) && amount >= 0 ? String(Number(amount.toFixed(4))) : undefined
}
