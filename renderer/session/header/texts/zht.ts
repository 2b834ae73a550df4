import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/session/header/texts/en.ts"

export default {
  "session.header.search.placeholder": "搜尋 {{project}}",
  "session.header.searchFiles": "搜尋檔案",
  "session.header.openIn": "開啟方式",
  "session.header.open.ariaLabel": "在 {{app}} 中開啟",
  "session.header.open.menu": "選擇開啟方式",
  "session.header.open.copyPath": "複製路徑",
  "command.review.toggle": "顯示或隱藏側面板",
  "command.fileTree.toggle": "顯示或隱藏檔案清單",
  "status.popover.trigger": "執行狀態",
  "status.popover.loadFailed": "無法載入執行狀態。",
  "status.tone.critical": "無法連線到伺服器",
  "status.tone.neutral": "正在檢查",
  "status.tone.accent": "有服務需要登入",
  "status.tone.warning": "有服務發生錯誤",
  "status.tone.success": "一切正常"
} satisfies Translation<typeof en>
