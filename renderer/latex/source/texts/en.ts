const texts = {
  "quorvel.latex.backHome": "Back to LaTeX projects",
  "quorvel.latex.projectMissing": "This project has been deleted. It may still be in the trash of “My documents”.",
  "quorvel.latex.discard": "This file has changes that are not saved. Discard them and go on?",
  "quorvel.latex.diskFull": "The disk is full, so this was not saved. Free some space and try again.",
  "quorvel.latex.saveFailed": "The file could not be saved. Your changes are still in the editor.",
  "quorvel.latex.deletedDraft":
    "This file has been deleted. Your changes are still in the editor: copy them, or restore the file from the trash.",
  "quorvel.latex.sharingRefused": "The collaboration server refused the sign-in",
  "quorvel.latex.sharingNotStored": "The shared text can’t be saved at the moment",
  "quorvel.latex.pdfOutdated":
    "The compilation succeeded, but the new PDF could not be read (the preview takes up to 32 MB). The preview has not been updated.",
  "quorvel.latex.conflictTitle": "There are two versions of this file",
  "quorvel.latex.conflictDescription":
    "The saved text differs from yours. Choose the one to keep; the other is replaced. Nothing is saved until you decide.",
  "quorvel.latex.conflictStanding":
    "There are two versions of this file. Nothing is saved or compiled until you choose one.",
  "quorvel.latex.conflictDecide": "Compare",
  "quorvel.latex.conflictStored": "Saved version",
  "quorvel.latex.conflictLocal": "My version",
  "quorvel.latex.conflictLater": "Decide later",
  "quorvel.latex.conflictTakeStored": "Use the saved version",
  "quorvel.latex.conflictKeepLocal": "Keep my version",
  "quorvel.latex.mainFileDeleteBlocked": "The main file can’t be deleted. Make another file the main file first.",
  "quorvel.latex.saveBeforeDelete": "Save the open file before you delete a file.",
  "quorvel.latex.saveBeforeRename": "Save the open file before you rename it.",
  "quorvel.latex.saveBeforeFiles": "Finish typing and save the open file before you add files.",
  "quorvel.latex.fileExists": "A file or folder with this name exists already. Upper and lower case count as the same.",
  "quorvel.latex.invalidPath":
    "This path can’t be used. Give one inside the project, such as chapters/intro.tex, without special characters or names that Windows reserves, such as aux.",
  "quorvel.latex.textExtension":
    "The new name of a text must keep its extension, or end with .tex, .bib, .sty, .cls, .txt or .md.",
  "quorvel.latex.assetExtension": "The new name must keep the file’s extension.",
  "quorvel.latex.renameIncomplete": "The rename was not confirmed. Check the file list.",
  "quorvel.latex.restoreFailed": "The file could not be restored. Another file may have taken its path.",
  "quorvel.latex.refreshFilesFailed": "The upload has ended, but the file list could not be refreshed."
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
