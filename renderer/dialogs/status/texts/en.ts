const texts = {
  "status.popover.ariaLabel": "Connections",
  "status.popover.tab.servers.one": "Server",
  "status.popover.tab.servers.other": "Servers",
  "status.popover.tab.mcp.other": "MCP",
  "status.popover.tab.lsp.other": "LSP",
  "status.popover.tab.plugins.one": "Plugin",
  "status.popover.tab.plugins.other": "Plugins",
  "status.popover.action.manageServers": "Manage servers",
  "dialog.lsp.empty": "Language servers start when a file needs one",
  "dialog.plugins.empty": "Plugins listed in {{file}} show here"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
