// How text that the user has not typed gets into the editor, and how hers gets into the shared text.

import { isolateHistory } from "@codemirror/commands"
import { type ChangeSpec, type Text, Transaction } from "@codemirror/state"
import type { EditorView } from "@codemirror/view"
import type * as Y from "yjs"
import { smallestChange, splitsPair } from "#common/latex/change.ts"
import { EDIT_ORIGIN } from "../../source/shared/origin.ts"
import { isAccepted } from "../overlay/proposals.ts"

export type SharedBinding = ReturnType<typeof bindSharedText>

export const isUserEdit = (transaction: Transaction) =>
  transaction.docChanged && !transaction.annotation(Transaction.remote)

/** Changes only what differs, so that the cursor and the undo history stay. */
export function adoptText(view: EditorView, text: string) {
  const change = smallestChange(view.state.doc.toString(), text)
  if (change) applyForeign(view, change)
}

export function bindSharedText(view: EditorView, shared: Y.Text) {
  // The origin can't tell our own changes: two tabs on one file share the text, and the origin too.
  let own: Y.Transaction | undefined

  function pull(event: Y.YTextEvent) {
    if (event.transaction === own) return
    const changes: { from: number; to: number; insert: string }[] = []
    let position = 0
    for (const { retain = 0, delete: deleted = 0, insert } of event.delta) {
      position += retain
      // A deletion and an insertion in one place are one change: a cursor behind the old text is then behind the new one.
      let change = changes.at(-1)
      if (change?.to !== position) changes.push((change = { from: position, to: position, insert: "" }))
      if (typeof insert === "string") change.insert += insert
      change.to = position += deleted
    }
    applyForeign(view, changes)
  }

  function push({ changes, startState: { doc: before }, newDoc: after }: Transaction) {
    shared.doc?.transact((transaction) => {
      own = transaction
      changes.iterChangedRanges((oldFrom, oldTo, from, to) => {
        // The shared text stores half a surrogate pair as U+FFFD, so such a change takes the other half along.
        const head = isInsidePair(before, oldFrom) || isInsidePair(after, from) ? 1 : 0
        const tail = isInsidePair(before, oldTo) || isInsidePair(after, to) ? 1 : 0
        shared.delete(from - head, head + oldTo - oldFrom + tail)
        shared.insert(from - head, after.sliceString(from - head, to + tail))
      })
    }, EDIT_ORIGIN)
  }

  adoptText(view, shared.toString())
  shared.observe(pull)
  return { push, release: () => shared.unobserve(pull) }
}

/** Her Ctrl+Z takes back a proposal that she has just accepted, but never a colleague's text. */
function applyForeign(view: EditorView, spec: ChangeSpec) {
  const changes = view.state.changes(spec)
  const history = isAccepted(view.state, changes) ? isolateHistory.of("full") : Transaction.addToHistory.of(false)
  view.dispatch({ changes, annotations: [Transaction.remote.of(true), history], filter: false })
}

const isInsidePair = (text: Text, offset: number) =>
  offset > 0 && splitsPair(text.sliceString(offset - 1, offset + 1), 1)
