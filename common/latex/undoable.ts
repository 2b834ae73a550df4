// Edits that the service makes in a file for the user: what the agent writes, and suggestions that she has accepted.
// They travel inside the shared document until an editor has put them into its undo history.

import type { Doc } from "yjs"
import type { TextChange } from "#common/latex/change.ts"

export interface UndoableEdit {
  /** Of the text after the edit. Whatever else has changed the text since then has most likely changed this too. */
  length: number
  /** In order, none overlapping, at their places in the text after the edit. */
  replaced: readonly { from: number; removed: string; inserted: string }[]
}

/** More than these lie too far back to be taken back step by step. */
const MAX_EDITS = 100

/** Those that no editor has shown yet. */
export const undoableEdits = (document: Doc) => document.getArray<UndoableEdit>("undoable")

/** Belongs into the same update as the changes, which are those of the text `before`. */
export function noteUndoableEdit(document: Doc, before: string, changes: readonly TextChange[]) {
  let shift = 0
  const replaced = changes.map(({ from, to, insert }) => {
    const place = from + shift
    shift += insert.length - (to - from)
    return { from: place, removed: before.slice(from, to), inserted: insert }
  })
  const edits = undoableEdits(document)
  edits.push([{ length: before.length + shift, replaced }])
  if (edits.length > MAX_EDITS) edits.delete(0, edits.length - MAX_EDITS)
}
