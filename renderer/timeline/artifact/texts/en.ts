const texts = {
  "ui.message.collapse": "Collapse",
  "ui.message.expand": "Expand",
  "ui.artifact.read": "Read",
  "ui.artifact.read.pending": "Reading…",
  "ui.artifact.read.text": "Text read",
  "ui.artifact.read.unseen": "Not shown to the assistant",
  "ui.artifact.write": "Written",
  "ui.artifact.write.pending": "Writing…",
  "ui.artifact.edit": "Edited",
  "ui.artifact.edit.pending": "Editing…",
  "ui.artifact.generating": "The preview appears here when this is done.",
  "ui.artifact.preview": "Preview",
  "ui.artifact.code": "Source",
  "ui.artifact.changes": "Changes",
  "ui.artifact.show": "Show preview",
  "ui.artifact.waiting": "This page may contain scripts. In a browser, they might reach the network.",
  "ui.artifact.wantsSites": "This page wants to contact these sites, and could then send them data:",
  "ui.artifact.allowSites": "Allow",
  "ui.artifact.refresh": "Refresh",
  "ui.artifact.fullscreen": "Full screen",
  "ui.artifact.openBeside": "Open in side panel",
  "ui.artifact.openInApp": "Open in default app",
  "ui.artifact.unavailable": "This file can’t be previewed here.",
  "ui.artifact.cut": "Open full screen to read the rest."
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
