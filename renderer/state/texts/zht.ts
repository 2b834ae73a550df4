import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/state/texts/en.ts"

export default {
  "prompt.agent.build": "執行",
  "prompt.agent.plan": "規劃",
  "prompt.agent.build.note": "查資料、寫作、修改檔案，直接完成任務",
  "prompt.agent.plan.note": "只查閱和思考，先提出方案，不變更檔案",
  "prompt.agent.general": "通用助手",
  "prompt.agent.explore": "尋找助手",
  "command.session.new": "新對話",
  "directory.error.invalidUrl": "這個網址沒有指向有效的專案資料夾。",
  "toast.file.loadFailed.title": "無法讀取檔案",
  "toast.file.listFailed.title": "無法列出資料夾的內容",
  "notification.session.responseReady.title": "助手已回覆",
  "notification.session.error.title": "對話發生錯誤",
  "notification.session.error.fallbackDescription": "助手未能完成回覆。",
  "notification.permission.title": "需要你的許可",
  "notification.permission.description": "專案「{{projectName}}」中的「{{sessionTitle}}」正在等待你的許可。",
  "notification.question.title": "助手有問題要問你",
  "notification.question.description": "專案「{{projectName}}」中的「{{sessionTitle}}」正在等待你的回答。",
  "notification.action.goToSession": "查看對話",
  "session.header.open.finder": "Finder",
  "session.header.open.fileExplorer": "檔案總管",
  "session.header.open.fileManager": "檔案管理員",
  "session.header.reveal.finder": "在 Finder 中顯示",
  "session.header.reveal.fileExplorer": "在檔案總管中顯示",
  "session.header.reveal.containingFolder": "開啟所在資料夾",
  "session.page.openFailed": "無法開啟檔案或資料夾"
} satisfies Translation<typeof en>
