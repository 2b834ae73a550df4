/*
 * Holds the traditional Chinese texts of the MCP dialog, rows and sign-in toast. They have words
 * of their own, such as 資料夾 where the simplified texts have 文件夹, so converting the characters
 * alone wouldn't produce them.
 */
import type en from "#renderer/dialogs/mcp/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

/**
 * Placeholders may change their place in a sentence, but not their names.
 */
export default {
  "command.mcp.toggle.description": "開啟或關閉助手可用的外部工具",
  "dialog.mcp.title": "MCP 服務",
  "dialog.mcp.description": "已連線 {{enabled}} 個，共 {{total}} 個",
  "dialog.mcp.empty": "還沒有設定 MCP 服務",
  "dialog.mcp.held": "信任這個資料夾後才能使用它的 MCP 服務",
  "dialog.mcp.noMatch": "沒有相符的 MCP 服務",
  "mcp.status.pending": "正在連線…",
  "mcp.status.connected": "已連線",
  "mcp.status.failed": "連線失敗",
  "mcp.status.needs_auth": "需要登入",
  "mcp.status.needs_client_registration": "需要註冊用戶端",
  "mcp.status.disabled": "已關閉",
  "mcp.notStarted": "尚未啟動",
  "mcp.waitsForTrust": "信任這個資料夾後才會啟動，因為它會執行其中的程式",
  "mcp.isOutsideFolder": '在一個空資料夾中執行。如果它需要這裡的檔案，請在設定中為它加上 "cwd": "."',
  "mcp.auth.clickToAuthenticate": "按一下以登入",
  "mcp.auth.noBrowser": "請在瀏覽器中登入 {{server}}。",
  "mcp.auth.open": "開啟登入頁面"
} satisfies Translation<typeof en>
