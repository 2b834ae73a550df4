/*
 * Supplies the traditional Chinese texts of the list; `satisfies` checks them against a type built
 * from the English ones.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/timeline/list/texts/en.ts"

export default {
  "session.messages.label": "對話",
  "session.messages.answerContinues": "其餘內容在對話裡。",
  "session.messages.jumpToLatest": "回到最新訊息",
  "session.messages.loadingEarlier": "正在載入更早的訊息…",
  "session.messages.loadEarlierFailed": "無法載入更早的訊息。"
} satisfies Translation<typeof en>
