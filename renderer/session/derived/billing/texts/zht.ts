/*
 * Holds the traditional Chinese billing texts, which “satisfies” checks against the type of the
 * English ones at compile time.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/session/derived/billing/texts/en.ts"

export default {
  "quorvel.billing.coins": "{{amount}} 金幣",
  "quorvel.billing.sessionTotal": "這個對話共用掉",
  "quorvel.billing.pending": "正在統計…",
  "quorvel.billing.summaryNote": "包含模型呼叫和產品任務，「≥」表示還有費用尚未確認"
} satisfies Translation<typeof en>
