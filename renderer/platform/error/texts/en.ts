/**
 * Holds the English texts of the error page and of the error chain, by key. Names in double braces
 * are placeholders that the caller of `t` fills by name: `{ status: 401 }` turns "Status:
 * {{status}}" into "Status: 401". `as const` keeps each text as a literal type, and the Chinese
 * files are checked against the type of this object.
 */
const texts = {
  "common.unknown": "unknown",
  "error.chain.causedBy": "Caused by:",
  "error.chain.mcpFailed": 'The MCP server "{{name}}" has failed',
  "error.chain.providerAuthFailed": "Could not sign in with {{provider}}: {{message}}",
  "error.chain.apiError": "API error",
  "error.chain.status": "Status: {{status}}",
  "error.chain.retryable": "Retryable: {{retryable}}",
  "error.chain.responseBody": "Response: {{body}}",
  "error.chain.providerInitFailed": 'Could not set up the provider "{{provider}}". Check its key and settings.',
  "error.chain.configJsonInvalid": "Config file at {{path}} is not valid JSON",
  "error.chain.configJsonInvalidWithMessage": "Config file at {{path}} is not valid JSON: {{message}}",
  "error.chain.configDirectoryTypo": 'The folder "{{dir}}" in {{path}} is not read. Rename it to "{{suggestion}}".',
  "error.chain.configFrontmatterError": "Could not read the front matter of {{path}}: {{message}}",
  "error.page.circular": "[Circular]",
  "error.page.title": "This page has run into a problem",
  "error.page.description": "Your conversations and files are not affected. Reload the page to go on.",
  "error.page.server.title": "The assistant could not start",
  "error.page.server.description":
    "Your conversations and files were left as they are. If a restart doesn’t help, the details below tell why.",
  "error.page.server.noLocks":
    "The disk with your conversations doesn’t support file locks, like some network drives. Start Quorvel with --user-data-dir=FOLDER, and name a folder on a disk of this computer.",
  "error.page.details": "Details of the error",
  "error.page.action.reload": "Reload",
  "error.page.action.restart": "Restart the app",
  "error.page.action.exportLogs": "Export logs",
  "error.page.logsExported": "The logs are in {{path}}",
  "error.page.logsFailed": "Could not export the logs: {{message}}"
} as const
/**
 * Exported apart from its declaration, because the type below needs the name `texts`.
 */
export default texts

/**
 * Merges the keys into the `Texts` interface of the language module. This affects types only and
 * loads no text at runtime, so a key added above needs no second entry here.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
