/*
 * Traditional Chinese texts of the tabs, checked against the type of the English ones.
 */
import type en from "#renderer/app/tabs/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

/**
 * `{{number}}` stays untranslated, because the tab commands fill it in by that name.
 */
export default {
  "tab.draft.files": "無專案對話裡留有檔案",
  "command.tab.reopenClosed": "重新開啟已關閉的分頁",
  "command.tab.next": "下一個分頁",
  "command.tab.position": "第 {{number}} 個分頁",
  "command.tab.previous": "上一個分頁",
  "session.tab.unknown": "未知的對話",
  "session.tab.list": "開啟的對話",
  "session.tab.title": "對話標題",
  "session.tab.working": "正在處理",
  "session.tab.unread": "等你查看"
} satisfies Translation<typeof en>
