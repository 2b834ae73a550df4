// Continues a file's undo history in its next editor, and adds the edits that the service has made meanwhile.

import { history, historyField, isolateHistory } from "@codemirror/commands"
import { ChangeSet, Compartment, EditorState, type Text, Transaction } from "@codemirror/state"
import type { EditorView } from "@codemirror/view"
import * as Y from "yjs"
import { changesOfDelta, smallestChange } from "#common/latex/change.ts"
import { type UndoableEdit, undoableEdits } from "#common/latex/undoable.ts"
import { EDIT_ORIGIN } from "#renderer/latex/source/shared/origin.ts"

export interface UndoState {
  text: Text
  history: unknown
  /** The encoded shared document. It tells exactly what others have changed since. */
  document?: Uint8Array | undefined
}

const resumedHistory = new Compartment()

export const undoHistory = [history(), resumedHistory.of([])]

export const undoStateOf = ({ state }: EditorView, shared?: Y.Text): UndoState => ({
  text: state.doc,
  history: state.field(historyField),
  document: shared?.doc ? Y.encodeStateAsUpdate(shared.doc) : undefined
})

/** Expects a view that already shows the current text. Without a `previous` state, the view's own history continues. */
export function resumeHistory(view: EditorView, previous: UndoState | undefined, shared: Y.Text | undefined) {
  const currentText = view.state.doc
  const edits = shared ? takeUndoableEdits(shared) : []
  if (!previous && edits.length === 0) return
  const { text, history, document } = previous ?? undoStateOf(view)
  const { start, steps } = revertEdits(edits, currentText)

  let state = EditorState.create({
    doc: text,
    extensions: [undoHistory, historyField.init(() => history), EditorState.lineSeparator.of("\n")]
  })
  if (!start.eq(text)) {
    const exactChanges = start === currentText && document && shared ? changesSince(document, shared, text) : undefined
    const changes = exactChanges?.apply(text).eq(start)
      ? exactChanges
      : smallestChange(text.toString(), start.toString())
    state = state.update({ changes, annotations: Transaction.addToHistory.of(false) }).state
  }
  for (const { changes, from } of steps) {
    // Undo moves the cursor to where it was.
    state = state.update({ selection: { anchor: from }, annotations: Transaction.addToHistory.of(false) }).state
    state = state.update({ changes, annotations: isolateHistory.of("full") }).state
  }
  const result = state.field(historyField)
  view.dispatch({ effects: resumedHistory.reconfigure(historyField.init(() => result)) })
}

/** Removes the edits from the list: once an editor has applied them, their positions are outdated. */
export function takeUndoableEdits({ doc }: Y.Text) {
  const list = doc && undoableEdits(doc)
  const edits = list?.toArray() ?? []
  if (edits.length > 0) doc?.transact(() => list?.delete(0, edits.length), EDIT_ORIGIN)
  return edits
}

/** Reverts the edits, newest first, until one no longer fits the text. */
function revertEdits(edits: readonly UndoableEdit[], currentText: Text) {
  const steps: { changes: ChangeSet; from: number }[] = []
  let start = currentText
  for (const { length, replaced } of edits.toReversed()) {
    const isUnchanged = ({ from, inserted }: (typeof replaced)[number]) =>
      start.sliceString(from, from + inserted.length) === inserted
    const [first] = replaced
    if (!first || start.length !== length || !replaced.every(isUnchanged)) break
    const reversal = ChangeSet.of(
      replaced.map(({ from, inserted, removed }) => ({ from, to: from + inserted.length, insert: removed })),
      length,
      "\n"
    )
    steps.unshift({ changes: reversal.invert(start), from: first.from })
    start = reversal.apply(start)
  }
  return { start, steps }
}

/** Returns the changes from an earlier state of the shared document to the current one. */
function changesSince(earlier: Uint8Array, shared: Y.Text, text: Text) {
  const document = new Y.Doc({ gc: false })
  Y.applyUpdate(document, earlier)
  const copy = document.getText(Y.findRootTypeKey(shared))
  if (copy.length !== text.length || !shared.doc) return undefined
  let changes: ReturnType<typeof changesOfDelta> = []
  copy.observe(({ delta }) => (changes = changesOfDelta(delta)))
  Y.applyUpdate(document, Y.encodeStateAsUpdate(shared.doc, Y.encodeStateVector(document)))
  return ChangeSet.of(changes, text.length, "\n")
}
