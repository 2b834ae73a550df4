/*
 * Supplies the simplified Chinese texts of the list; `satisfies` checks them against a type built
 * from the English ones.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/timeline/list/texts/en.ts"

export default {
  "session.messages.label": "对话",
  "session.messages.answerContinues": "其余内容在对话里。",
  "session.messages.jumpToLatest": "回到最新消息",
  "session.messages.loadingEarlier": "正在加载更早的消息…",
  "session.messages.loadEarlierFailed": "无法加载更早的消息。"
} satisfies Translation<typeof en>
