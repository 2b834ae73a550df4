/*
 * Gives the usage texts in Simplified Chinese. The English texts are imported as a type only, so
 * they serve the check at the end and aren't loaded.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/workbench/account/usage/texts/en.ts"

export default {
  "quorvel.quota.title": "用量",
  "quorvel.quota.label": "用量：上下文已用 {{percent}}%",
  "quorvel.quota.context": "上下文",
  "quorvel.quota.percent": "已用 {{used}}%，剩余 {{left}}%",
  "quorvel.quota.tokens": "{{used}} / {{limit}} token",
  "quorvel.quota.unknown": "未知",
  "quorvel.quota.nearlyFull": "上下文快满了，压缩对话可以腾出空间。",
  "quorvel.quota.coins": "金币余额",
  "quorvel.quota.freeTokens": "免费 token",
  "quorvel.quota.billing": "查看明细"
} satisfies Translation<typeof en>
