/*
 * Holds the simplified Chinese billing texts, which “satisfies” checks against the type of the
 * English ones at compile time.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/session/derived/billing/texts/en.ts"

export default {
  "quorvel.billing.coins": "{{amount}} 金币",
  "quorvel.billing.sessionTotal": "这个对话共用去",
  "quorvel.billing.pending": "正在统计…",
  "quorvel.billing.summaryNote": "包含模型调用和产品任务，“≥”表示还有费用没有确认"
} satisfies Translation<typeof en>
