// Synchronises the editor with the shared text, in both directions.

import { isolateHistory } from "@codemirror/commands"
import { ChangeSet, type ChangeSpec, type Text, Transaction } from "@codemirror/state"
import type { EditorView } from "@codemirror/view"
import type * as Y from "yjs"
import { changesOfDelta, smallestChange, splitsSurrogatePair } from "#common/latex/change.ts"
import { undoableEdits } from "#common/latex/undoable.ts"
import { isAcceptedEdit, isDeciding } from "#renderer/latex/editor/overlay/proposals.ts"
import { resumeHistory, takeUndoableEdits } from "#renderer/latex/editor/text/history.ts"
import { EDIT_ORIGIN } from "#renderer/latex/source/shared/origin.ts"

interface RemoteChange {
  changes: ChangeSet
  bringsEdit: boolean
  bringsOnlyEdit: boolean
}

export type SharedBinding = ReturnType<typeof bindSharedText>

export const isUserEdit = (transaction: Transaction) =>
  transaction.docChanged && !transaction.annotation(Transaction.remote)

/** Replaces only the part that differs, which preserves the cursor and the undo history. */
export function replaceText(view: EditorView, text: string) {
  const change = smallestChange(view.state.doc.toString(), text)
  if (change) applyRemoteChange(view, change)
}

export function bindSharedText(view: EditorView, shared: Y.Text) {
  // The transaction's origin can't identify our own changes: two tabs with the same file share the text and the origin.
  let ownTransaction: Y.Transaction | undefined
  /** The changes that an IME composition delays. Each applies to the text that the one before it creates. */
  let waitingChanges: RemoteChange[] = []

  function pull({ transaction, delta }: Y.YTextEvent) {
    if (transaction === ownTransaction) return
    const edits = undoableEdits(transaction.doc)
    const bringsEdit = edits.length > 0 && transaction.changed.has(edits)
    const bringsOnlyEdit = bringsEdit && edits.length === 1 && hasOneAuthor(transaction)
    const length = waitingChanges.at(-1)?.changes.newLength ?? view.state.doc.length
    const changes = ChangeSet.of(changesOfDelta(delta), length, "\n")
    const mustWait = waitingChanges.length > 0 || touchesComposition(view, changes)
    waitingChanges.push({ changes, bringsEdit, bringsOnlyEdit })
    if (!mustWait) applyWaiting()
  }

  function applyWaiting() {
    for (const { changes, bringsEdit, bringsOnlyEdit } of waitingChanges.splice(0)) {
      const isUndoable = isInUse(view) && (bringsEdit ? bringsOnlyEdit : isAcceptedEdit(view.state, changes))
      applyRemoteChange(view, changes, isUndoable)
      // Deferred, because another tab may be bound to the same text.
      if (bringsEdit && isInUse(view))
        queueMicrotask(bringsOnlyEdit ? () => takeUndoableEdits(shared) : addUndoableEdits)
    }
  }

  // Deferred, because CodeMirror reads the final word from the page after this event.
  const applyAfterComposition = () => setTimeout(() => view.compositionStarted || applyWaiting())

  /** Also adds edits that arrived while the user was elsewhere. */
  function addUndoableEdits() {
    if (shared.doc && undoableEdits(shared.doc).length > 0) resumeHistory(view, undefined, shared)
  }

  function push({ changes: edit, startState }: Transaction) {
    const { before, changes } = mapOverWaiting(edit, startState.doc)
    const after = changes.apply(before)
    shared.doc?.transact((transaction) => {
      ownTransaction = transaction
      changes.iterChangedRanges((oldFrom, oldTo, from, to) => {
        // The shared text stores half a surrogate pair as U+FFFD, so such a change must include the other half.
        const head = isInsidePair(before, oldFrom) || isInsidePair(after, from) ? 1 : 0
        const tail = isInsidePair(before, oldTo) || isInsidePair(after, to) ? 1 : 0
        shared.delete(from - head, head + oldTo - oldFrom + tail)
        shared.insert(from - head, after.sliceString(from - head, to + tail))
      })
    }, EDIT_ORIGIN)
  }

  /** Converts an edit into a change of the shared text, which already has the waiting changes. */
  function mapOverWaiting(edit: ChangeSet, text: Text) {
    let before = text
    let changes = edit
    waitingChanges = waitingChanges.map((waiting) => {
      const moved = { ...waiting, changes: waiting.changes.map(changes, true) }
      before = waiting.changes.apply(before)
      changes = changes.map(waiting.changes)
      return moved
    })
    return { before, changes }
  }

  replaceText(view, shared.toString())
  shared.observe(pull)
  view.dom.addEventListener("compositionend", applyAfterComposition)
  // Deferred, because a view can move the focus during its own update.
  const addUndoableEditsLater = () => queueMicrotask(addUndoableEdits)
  view.dom.addEventListener("focusin", addUndoableEditsLater)
  function release() {
    waitingChanges = []
    shared.unobserve(pull)
    view.dom.removeEventListener("compositionend", applyAfterComposition)
    view.dom.removeEventListener("focusin", addUndoableEditsLater)
  }
  return { shared, push, release }
}

/** A change in the line of an IME composition would end it, and leave its letters in the text. */
function touchesComposition({ compositionStarted, state }: EditorView, changes: ChangeSet) {
  const { from, to } = state.doc.lineAt(state.selection.main.head)
  return compositionStarted && changes.touchesRange(from, to) !== false
}

/** Only one of the editors with this text may undo an edit of the service. Two would restore the old text twice. */
const isInUse = (view: EditorView) => view.hasFocus || (isDeciding(view.state) && view.dom.checkVisibility())

/** Undo covers the service's edits for the user and the accepted proposals, but never the text of other people. */
function applyRemoteChange(view: EditorView, changes: ChangeSpec, isUndoable = false) {
  const history = isUndoable ? isolateHistory.of("full") : Transaction.addToHistory.of(false)
  view.dispatch({ changes, annotations: [Transaction.remote.of(true), history], filter: false })
}

/** After a reconnect, an edit of the service can arrive together with other people's text, which undo must keep. */
const hasOneAuthor = ({ beforeState, afterState }: Y.Transaction) =>
  [...afterState].filter(([author, clock]) => clock > (beforeState.get(author) ?? 0)).length === 1

const isInsidePair = (text: Text, offset: number) =>
  offset > 0 && splitsSurrogatePair(text.sliceString(offset - 1, offset + 1), 1)
