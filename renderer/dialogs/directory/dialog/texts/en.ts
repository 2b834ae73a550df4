/**
 * Holds the English texts of the dialog, whose type also serves to check the translations.
 */
const texts = {
  "dialog.directory.action.selectFolder": "Select folder",
  "dialog.directory.action.selectFile": "Select file",
  "dialog.directory.group.projects": "Projects",
  "dialog.directory.group.folders": "Folders",
  "dialog.directory.path": "Path or name",
  "dialog.directory.parent": "Parent folder",
  "dialog.directory.home": "Home folder",
  "dialog.directory.failed": "This folder can’t be opened. Check the path.",
  "dialog.directory.empty": "This folder is empty",
  "dialog.directory.noFolders": "No folders in here"
} as const
export default texts

/**
 * Merges these keys into the shared `Texts`, with their literal types kept by `as const`.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
