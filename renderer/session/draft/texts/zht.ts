/*
 * Supplies the Traditional Chinese texts under the same keys as the English table, which it uses
 * only for its type. The wording differs from the Simplified table, not just the characters: a
 * project is `專案` here and `项目` there.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "./en.ts"

/**
 * Because of those differences, a changed Simplified text has to be worded anew here, not
 * converted. The slot `{{branch}}` stays untranslated.
 */
export default {
  "quorvel.research.eyebrow": "學術寫作助手",
  "quorvel.research.title": "今天，從哪一段寫起？",
  "quorvel.research.description": "查文獻、理思路、改稿子。從一個問題或一份草稿開始都可以。",
  "quorvel.research.directions": "可以這樣開始",
  "quorvel.research.example1": "整理一個領域近五年的文獻",
  "quorvel.research.example2": "把我的大綱寫成論文緒論",
  "quorvel.research.example3": "檢查稿件的公式與引用",
  "quorvel.mode.managed": "不使用專案",
  "quorvel.sessions.connecting": "正在連線…",
  "quorvel.sessions.preparing": "正在準備對話…",
  "quorvel.sessions.error.login": "請先登入，再開始對話。",
  "quorvel.sessions.error.network": "無法連線，請檢查網路。",
  "quorvel.sessions.error.timeout": "準備對話逾時，你輸入的內容還在。",
  "quorvel.sessions.error.service": "無法準備對話，你輸入的內容還在。",
  "quorvel.sessions.error.locked": "另一個程式正在使用登入資訊，請稍後重試。",
  "quorvel.sessions.error.account-changed": "帳號已切換，請重試。",
  "session.new.project.search": "搜尋專案",
  "session.new.project.clear": "清除搜尋",
  "session.new.project.add": "開啟資料夾…",
  "session.new.project.new": "選擇專案資料夾",
  "session.new.project.noMatch": "沒有符合的專案",
  "session.new.git.none": "未使用 Git",
  "session.new.worktree.main": "主工作區",
  "session.new.worktree.mainWithBranch": "主工作區（{{branch}}）",
  "session.new.worktree.create": "新增工作區",
  "command.category.project": "專案",
  "command.category.view": "檢視",
  "command.input.focus": "移至輸入框",
  "command.palette": "命令面板"
} satisfies Translation<typeof en>
