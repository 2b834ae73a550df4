/**
 * Holds the English texts of the review as one flat table, from which the types of all its texts
 * follow. `as const` keeps every key and text as a literal type; the default export hands the
 * table out, and the declaration at the end adds its keys to the shared `Texts`. The Chinese
 * tables are checked against the type of this one, so a key is added or renamed here first and
 * then there. Keys are whole strings, not paths: `session.review.mode` is a text itself and also
 * the beginning of `session.review.mode.git`, which nested objects couldn't express.
 */
const texts = {
  "session.review.mode": "Changes to show",
  "session.review.mode.git": "Uncommitted",
  "session.review.mode.branch": "This branch",
  "session.review.mode.turn": "Assistant’s latest",
  "session.review.loadingChanges": "Loading changes…",
  "session.review.loadFailed": "Couldn’t load the changes: {{reason}}",
  "session.review.fileFailed": "Couldn’t load the whole file: {{reason}}",
  "session.review.partial":
    "The file has changed since, or can’t be read whole. Only the lines around the changes are shown.",
  "session.review.firstVersion.message": "First version",
  "session.review.firstVersion.noGit": "Git isn’t installed on this computer. Install it, then try again.",
  "session.review.firstVersion.notOneProject":
    "This folder holds more than one project. Open the folder of your paper, then try again.",
  "session.review.firstVersion.notWritable": "Nothing can be written to this folder.",
  "session.review.firstVersion.diskFull": "The disk is full. Make room there, then try again.",
  "session.review.firstVersion.ownerUnsure":
    "Git doesn’t use this folder: it belongs to another user, or lies on a USB stick or network drive. Copy it to this computer’s own disk, and open the copy.",
  "session.review.firstVersion.damaged": "There is a Git repository here already, but it is damaged or can’t be read.",
  "session.review.openFile": "Open file",
  "session.review.status.added": "Added",
  "session.review.status.deleted": "Deleted",
  "session.review.status.modified": "Modified",
  "session.review.noLines": "No lines to compare",
  "session.review.noLines.binary": "It is not a plain text file, or it is too large to be compared.",
  "session.review.noLines.large": "The changes to this file are too large to show.",
  "session.review.noLines.same": "The file is empty, or only its permissions changed."
} as const
export default texts

/**
 * Merges into the interface of the other module, so that module needs no import from here. This
 * works only while the file has an import or export of its own; otherwise the block would declare
 * a new module.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
