/**
 * Supplies the English texts of the review and adds their keys to the shared type of all texts.
 * The object is constant, so that its type holds the exact keys and strings. The translations are
 * checked against that type, which makes this the place where a new key starts.
 */
const texts = {
  "ui.sessionReviewV2.previousFile": "Previous file",
  "ui.sessionReviewV2.nextFile": "Next file",
  "ui.sessionReviewV2.expandMode": "Unchanged lines",
  "ui.sessionReviewV2.showAllLines": "Show all lines",
  "ui.sessionReviewV2.hideNonDiffLines": "Show only changes",
  "ui.sessionReviewV2.diffView": "Layout",
  "ui.sessionReviewV2.unifiedDiff": "One column",
  "ui.sessionReviewV2.splitDiff": "Side by side",
  "ui.sessionReviewV2.filterFiles": "Filter files",
  "ui.sessionReviewV2.noMatch": "No matching files",
  "ui.sessionReviewV2.toggleSidebar": "Show or hide the file list",
  "ui.sessionReviewV2.empty.changes.title": "No changes yet",
  "ui.sessionReviewV2.empty.changes.description": "Changed files appear here, for you to review line by line.",
  "ui.sessionReviewV2.empty.noGit.title": "Keep versions of your files?",
  "ui.sessionReviewV2.empty.noGit.description":
    "Once the first version is saved, everything that changes afterwards appears here. The assistant can save further versions, or bring back an old one. Your files stay as they are, and their versions stay on this computer (in Git, without files above 100 MB).",
  "ui.sessionReviewV2.empty.noGit.action": "Save first version",
  "ui.sessionReviewV2.empty.noGit.actionLoading": "Saving…",
  "ui.sessionReviewV2.empty.turn.title": "The assistant has changed no files yet",
  "ui.sessionReviewV2.empty.unrecorded.title": "The assistant’s latest changes were not recorded",
  "ui.sessionReviewV2.empty.unrecorded.description":
    "The assistant may have changed files, but no snapshot of the folder was taken to compare them with."
} as const
export default texts

/**
 * Merges the keys above into the shared interface, which other modules can extend in the same way.
 * If two of them declare the same key with different strings, the types conflict and compilation
 * fails.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
