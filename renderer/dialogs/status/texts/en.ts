const texts = {
  "status.popover.ariaLabel": "Connections",
  "status.popover.tab.servers": "Servers",
  "status.popover.tab.mcp": "MCP",
  "status.popover.tab.lsp": "LSP",
  "status.popover.tab.plugins": "Plugins",
  "status.popover.action.manageServers": "Manage servers",
  "dialog.lsp.empty": "Language servers start when a file needs one",
  "dialog.plugins.empty": "Plugins listed in {{file}} show here"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
