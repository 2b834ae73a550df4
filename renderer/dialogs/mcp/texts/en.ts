/**
 * Holds the English texts for the MCP dialog, its rows and the sign-in toast. The keys under
 * "mcp.status." end in the status names, because the label is looked up by a key built from the
 * status. A new status therefore needs a text here.
 */
const texts = {
  "command.mcp.toggle.description": "Switch the assistant’s outside tools on or off",
  "dialog.mcp.title": "MCP servers",
  "dialog.mcp.description": "{{enabled}} of {{total}} connected",
  "dialog.mcp.empty": "No MCP servers are configured",
  "dialog.mcp.held": "The MCP servers of this folder can be used once you trust it",
  "dialog.mcp.noMatch": "No MCP server matches",
  "mcp.status.pending": "Connecting…",
  "mcp.status.connected": "Connected",
  "mcp.status.failed": "Failed",
  "mcp.status.needs_auth": "Needs sign-in",
  "mcp.status.needs_client_registration": "Needs client registration",
  "mcp.status.disabled": "Off",
  "mcp.notStarted": "Not started",
  "mcp.waitsForTrust": "Starts once you trust this folder, because it would run a program in it",
  "mcp.isOutsideFolder": 'Runs in an empty folder. If it needs the files here, add "cwd": "." to its settings',
  "mcp.auth.clickToAuthenticate": "Click to sign in",
  "mcp.auth.noBrowser": "Sign in to {{server}} in your browser.",
  "mcp.auth.open": "Open the sign-in page"
} as const
export default texts

/**
 * Merges these keys into the shared interface, so that a misspelt key can be found by the
 * compiler.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
