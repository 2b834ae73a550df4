/**
 * Holds the English wording of the session panel and merges its keys into the shared `Texts`
 * interface. The Chinese files are checked against the type of this object, which `as const`
 * narrows to the exact keys and strings.
 */
const texts = {
  "session.panel.reviewAndFiles": "Changes and files",
  "session.panel.tabs": "Open files",
  "session.panel.failed": "Couldn’t show this.",
  "session.tab.review": "Changes",
  "session.tab.context": "Context",
  "session.review.filesChanged": "Changes ({{count}})",
  "session.files.all": "All files",
  "session.files.empty": "No files in this project yet",
  "session.files.unchanged": "No changes to review",
  "session.files.selectToOpen": "Choose a file to read it here",
  "session.files.blank": "This file is empty or no longer exists",
  "session.files.listFailed": "Couldn’t list the files.",
  "session.files.loadFailed": "Couldn’t read the file: {{reason}}",
  "command.context.open": "Show the context of this conversation"
} as const
export default texts

/**
 * Declaration merging affects only types: nothing is registered here at run time.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
