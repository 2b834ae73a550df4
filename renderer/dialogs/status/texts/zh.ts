import type en from "#renderer/dialogs/status/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

export default {
  "status.popover.ariaLabel": "连接状态",
  "status.popover.tab.servers.other": "服务器",
  "status.popover.tab.mcp.other": "MCP",
  "status.popover.tab.lsp.other": "语言服务",
  "status.popover.tab.plugins.other": "插件",
  "status.popover.action.manageServers": "管理服务器",
  "dialog.lsp.empty": "语言服务会在文件需要时自动启动",
  "dialog.plugins.empty": "在 {{file}} 中配置的插件会显示在这里"
} satisfies Translation<typeof en>
