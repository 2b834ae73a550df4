/*
 * Gives the sidebar's wording in Simplified Chinese, with its keys checked at compile time against
 * the English table, which is imported only as a type.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/layout/classic/sidebar/texts/en.ts"

export default {
  "sidebar.project.recentSessions": "最近的对话",
  "sidebar.project.viewAllSessions": "查看全部对话",
  "sidebar.session.working": "助手正在工作",
  "sidebar.session.asks": "等你处理",
  "sidebar.session.error": "因错误而停止",
  "sidebar.session.unseen": "未读",
  "workspace.type.local": "本地",
  "workspace.type.sandbox": "工作区"
} satisfies Translation<typeof en>
