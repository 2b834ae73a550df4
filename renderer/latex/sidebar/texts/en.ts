/**
 * Holds the English texts of the sidebar and, through its type, defines which keys exist. The
 * declaration at the end adds these keys to the shared `Texts` interface, and both Chinese files
 * are checked against the type of this object. A key that is added or renamed here has to be
 * changed there as well. Names in double braces, such as `count`, are filled with values that the
 * components pass, so they must match on both sides.
 */
const texts = {
  "quorvel.latex.projectFiles": "Project files",
  "quorvel.latex.mainFile": "Main",
  "quorvel.latex.filterFiles": "Filter files",
  "quorvel.latex.noMatchingFiles": "No matching files",
  "quorvel.latex.addFiles": "New or upload",
  "quorvel.latex.fileActions": "More actions",
  "quorvel.latex.rename": "Rename",
  "quorvel.latex.renamePath": "New path",
  "quorvel.latex.renameCancel": "Cancel",
  "quorvel.latex.deleteFile": "Delete file",
  "quorvel.latex.deleteFileDescription":
    "The file moves to the project’s deleted files, from where you can restore it.",
  "quorvel.latex.setMain": "Set as main file",
  "quorvel.latex.createFile": "New file",
  "quorvel.latex.createFolder": "New folder",
  "quorvel.latex.filePath": "File path",
  "quorvel.latex.folderName": "Folder name",
  "quorvel.latex.uploadFiles": "Upload files",
  "quorvel.latex.uploadFolder": "Upload folder",
  "quorvel.latex.dropFiles": "Drop or choose files",
  "quorvel.latex.uploadProgress": "Upload progress",
  "quorvel.latex.uploadSucceeded": "{{count}} uploaded",
  "quorvel.latex.uploadFailed": "{{count}} not uploaded",
  "quorvel.latex.uploadExists": "Already exists, not replaced. To replace it, delete the old file first.",
  "quorvel.latex.uploadMainExists":
    "This is the main file, not replaced. To replace it, rename the old file, upload again, and then set the new one as main file.",
  "quorvel.latex.uploadInvalid": "A project can’t hold this path",
  "quorvel.latex.uploadError": "Couldn’t upload it. Please try again.",
  "quorvel.latex.uploadRetry": "Upload again",
  "quorvel.latex.trash": "Deleted files",
  "quorvel.latex.backToFiles": "Back to the files",
  "quorvel.latex.trashEmpty": "No deleted files",
  "quorvel.latex.trashExpires": "Kept until {{date}}",
  "quorvel.latex.trashMore": "Show more",
  "quorvel.latex.restoreFile": "Restore"
} as const
export default texts

/**
 * Merges into the interface of the named module instead of declaring a new one, so the path has to
 * be that of the module which exports `Texts`.
 */
declare module "#renderer/kit/language/texts.ts" {
  // The body is empty because the members all come from the type of `texts`; a new text needs no
  // second entry here.
  interface Texts extends Readonly<typeof texts> {}
}
