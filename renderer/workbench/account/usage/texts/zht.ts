/*
 * Gives the usage texts in Traditional Chinese, checked against a type derived from the English
 * ones. The placeholders keep their English names.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/workbench/account/usage/texts/en.ts"

export default {
  "quorvel.quota.title": "用量",
  "quorvel.quota.label": "用量：上下文已用 {{percent}}%",
  "quorvel.quota.context": "上下文",
  "quorvel.quota.percent": "已用 {{used}}%，剩餘 {{left}}%",
  "quorvel.quota.tokens": "{{used}} / {{limit}} token",
  "quorvel.quota.unknown": "未知",
  "quorvel.quota.nearlyFull": "上下文快滿了，壓縮對話可以騰出空間。",
  "quorvel.quota.coins": "金幣餘額",
  "quorvel.quota.freeTokens": "免費 token",
  "quorvel.quota.billing": "查看明細"
} satisfies Translation<typeof en>
