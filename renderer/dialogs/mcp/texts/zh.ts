/*
 * Holds the simplified Chinese texts of the MCP dialog, rows and sign-in toast. The tests of the
 * toggle find elements by several of these words, so a change here may need one there.
 */
import type en from "#renderer/dialogs/mcp/texts/en.ts"
import type { Translation } from "#renderer/kit/language/texts.ts"

/**
 * Placeholders such as {{enabled}} keep their English names, because callers pass values by them.
 */
export default {
  "command.mcp.toggle.description": "开启或关闭助手可用的外部工具",
  "dialog.mcp.title": "MCP 服务",
  "dialog.mcp.description": "已连接 {{enabled}} 个，共 {{total}} 个",
  "dialog.mcp.empty": "还没有配置 MCP 服务",
  "dialog.mcp.held": "信任这个文件夹后才能使用它的 MCP 服务",
  "dialog.mcp.noMatch": "没有匹配的 MCP 服务",
  "mcp.status.pending": "正在连接…",
  "mcp.status.connected": "已连接",
  "mcp.status.failed": "连接失败",
  "mcp.status.needs_auth": "需要登录",
  "mcp.status.needs_client_registration": "需要注册客户端",
  "mcp.status.disabled": "已关闭",
  "mcp.notStarted": "尚未启动",
  "mcp.waitsForTrust": "信任这个文件夹后才会启动，因为它会运行其中的程序",
  "mcp.isOutsideFolder": '在一个空文件夹中运行。如果它需要这里的文件，请在设置中为它加上 "cwd": "."',
  "mcp.auth.clickToAuthenticate": "点击登录",
  "mcp.auth.noBrowser": "请在浏览器中登录 {{server}}。",
  "mcp.auth.open": "打开登录页面"
} satisfies Translation<typeof en>
