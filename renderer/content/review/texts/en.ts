const texts = {
  "ui.sessionReview.collapseAll": "Collapse all",
  "ui.sessionReview.expandAll": "Expand all",
  "ui.sessionReview.openFile": "Open file",
  "ui.sessionReview.change.added": "Added",
  "ui.sessionReview.change.removed": "Deleted",
  "ui.sessionReview.change.modified": "Modified",
  "ui.sessionReview.largeDiff.title": "A long change",
  "ui.sessionReview.largeDiff.meta": "{{current}} lines differ. Changes of more than {{limit}} lines stay folded.",
  "ui.sessionReview.largeDiff.renderAnyway": "Show it"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
