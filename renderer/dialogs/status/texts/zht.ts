import type en from "#renderer/dialogs/status/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "status.popover.ariaLabel": "連線狀態",
  "status.popover.tab.servers.other": "伺服器",
  "status.popover.tab.mcp.other": "MCP",
  "status.popover.tab.lsp.other": "語言服務",
  "status.popover.tab.plugins.other": "外掛程式",
  "status.popover.action.manageServers": "管理伺服器",
  "dialog.lsp.empty": "語言服務會在檔案需要時自動啟動",
  "dialog.plugins.empty": "在 {{file}} 中設定的外掛程式會顯示在這裡"
} satisfies Translation<typeof en>
