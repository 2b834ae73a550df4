/**
 * The fixed phrases in the server's warnings about a revert. File names stand between them. The pages translate the
 * phrases.
 */
export const REVERT_PHRASES = {
  cutOff: "The revert has not finished, and some files may not be restored. Revert again, or undo it.",
  unrecorded: "Some steps ran without a snapshot of the folder. Whatever they changed in its files was left as it is.",
  kept: "Some files could not be restored and were left as they are: ",
  merged: "Edits that may be yours were kept in: ",
  copies: "Edits that may be yours were saved as: ",
  // Only records of earlier versions contain this.
  versions: "The version before the undo was saved as: ",
  papers: "The assistant's changes to these LaTeX files were not reverted: ",
  lost: "its saved state is gone",
  large: "it is too large to be saved, or the disk too full",
  history: "its commits are gone",
  beyond: "git ignores it, or it is outside the folder",
  blocked: "something else is in its place",
  open: "a program may have this database open",
  failed: "it can't be written"
} as const
