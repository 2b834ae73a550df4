const texts = {
  "desktop.server.local": "This computer",
  "app.starting": "Starting the assistant…",
  "app.server.unreachable": "Could not reach the assistant on “{{server}}”",
  "app.server.retrying": "Trying again…",
  "app.server.otherServers": "Other servers",
  "app.server.lost": "The connection to the assistant is lost. Trying again…",
  "command.logs.export": "Export logs",
  "command.window.new": "New window"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
