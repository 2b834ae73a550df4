const texts = {
  "session.header.search.placeholder": "Search {{project}}",
  "session.header.searchFiles": "Search files",
  "session.header.openIn": "Open in",
  "session.header.open.ariaLabel": "Open in {{app}}",
  "session.header.open.menu": "Choose how to open",
  "session.header.open.copyPath": "Copy path",
  "command.review.toggle": "Show or hide the side panel",
  "command.fileTree.toggle": "Show or hide the file list",
  "status.popover.trigger": "Status",
  "status.popover.loadFailed": "Couldn’t load the status.",
  "status.tone.critical": "The server can’t be reached",
  "status.tone.neutral": "Checking",
  "status.tone.accent": "A service needs you to sign in",
  "status.tone.warning": "A service has failed",
  "status.tone.success": "Everything is running"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
