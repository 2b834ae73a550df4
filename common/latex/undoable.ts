// Edits that the service makes for the user: text that the agent writes, and suggestions that the user has accepted.
// They are stored in the shared document until an editor has added them to its undo history.

import type { Doc } from "yjs"
import type { TextChange } from "#common/latex/change.ts"

export interface UndoableEdit {
  /** The length of the text after the edit. If the text has another length later, something else has changed it too. */
  length: number
  /** In order, without overlaps. Offsets refer to the text after the edit. */
  replaced: readonly { from: number; removed: string; inserted: string }[]
}

/** Older edits are dropped: nobody would undo that many steps. */
const MAX_EDITS = 100

/** The edits that no editor has shown yet. */
export const undoableEdits = (document: Doc) => document.getArray<UndoableEdit>("undoable")

/** Must be called in the same transaction as the changes. Their offsets refer to the text `before`. */
export function addUndoableEdit(document: Doc, before: string, changes: readonly TextChange[]) {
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
