/*
 * Gives the sidebar's wording in Traditional Chinese; `satisfies` checks it against the type of
 * the English table, so nothing of that table is imported at run time.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/layout/classic/sidebar/texts/en.ts"

export default {
  "sidebar.project.recentSessions": "最近的對話",
  "sidebar.project.viewAllSessions": "檢視全部對話",
  "sidebar.session.working": "助手正在工作",
  "sidebar.session.asks": "等你處理",
  "sidebar.session.error": "因錯誤而停止",
  "sidebar.session.unseen": "未讀",
  "workspace.type.local": "本機",
  "workspace.type.sandbox": "工作區"
} satisfies Translation<typeof en>
