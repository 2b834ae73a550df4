/*
 * Supplies the Traditional Chinese texts about interjections, checked at compile time against the
 * English ones.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/workbench/shell/events/texts/en.ts"

/**
 * `satisfies` checks the object without widening its type. `{{status}}` has to stay as written,
 * because it is replaced by name.
 */
export default {
  "quorvel.interjection.busy": "上一則插話仍在傳送，請稍候",
  "quorvel.interjection.textOnly": "會議插話目前僅支援文字；附件請在討論結束後交給 Agent 處理",
  "quorvel.interjection.elsewhere": "請先切回召開本場圓桌的主對話，再傳送插話",
  "quorvel.interjection.length": "圓桌插話需要 1–2000 個字元",
  "quorvel.interjection.note": "圓桌插話 · {{status}}",
  "quorvel.interjection.sending": "傳送中",
  "quorvel.interjection.unconfirmed": "傳送結果未確認，請核對會議紀錄；未自動重試",
  "quorvel.interjection.accepted": "已接收，將在討論中回應",
  "quorvel.interjection.queued": "已排入佇列，等待討論處理",
  "quorvel.interjection.refused": "未接收，討論可能已結束",
  "quorvel.interjection.unrecorded": "{{status}}；聊天紀錄狀態更新失敗"
} satisfies Translation<typeof en>
