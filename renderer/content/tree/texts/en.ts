const texts = {
  "ui.fileTree.label": "Files",
  "ui.fileTree.added": "Added",
  "ui.fileTree.deleted": "Deleted",
  "ui.fileTree.modified": "Modified",
  "ui.fileTree.added.short": "A",
  "ui.fileTree.deleted.short": "D",
  "ui.fileTree.modified.short": "M"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
