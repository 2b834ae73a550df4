/*
 * Simplified Chinese texts of the tabs, checked against the type of the English ones.
 */
import type en from "#renderer/app/tabs/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

/**
 * `{{number}}` must keep its name, because the tab commands pass the value under it.
 */
export default {
  "tab.draft.files": "无项目对话里留有文件",
  "command.tab.reopenClosed": "重新打开关闭的标签页",
  "command.tab.next": "下一个标签页",
  "command.tab.position": "第 {{number}} 个标签页",
  "command.tab.previous": "上一个标签页",
  "session.tab.unknown": "未知对话",
  "session.tab.list": "打开的对话",
  "session.tab.title": "对话标题",
  "session.tab.working": "正在处理",
  "session.tab.unread": "等你查看"
} satisfies Translation<typeof en>
