/**
 * English texts for starting the app, connection problems, a missing git and two commands, whose
 * keys the Chinese texts are checked against.
 */
const texts = {
  "desktop.server.local": "This computer",
  "app.starting": "Starting the assistant…",
  "app.server.unreachable": "Could not reach the assistant on “{{server}}”",
  "app.server.retrying": "Trying again…",
  "app.server.otherServers": "Other servers",
  "app.server.refused": "“{{server}}” doesn’t accept the saved password.",
  "app.server.newPassword": "The assistant has a new password. Open the address that the terminal shows.",
  "app.server.changePassword": "Change password",
  "app.server.lost": "The connection to the assistant is lost. Trying again…",
  "app.git.missing": "The assistant’s changes can’t be undone",
  "app.git.missing.description": "Git was not found. Install it from {{address}}, then restart the app.",
  "app.git.download": "Get git",
  "command.logs.export": "Export logs",
  "command.window.new": "New window"
} as const
export default texts

/**
 * Adds the keys to the shared `Texts` interface by declaration merging. `as const` keeps the
 * literal strings, including placeholders such as `{{server}}`, in the type.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
