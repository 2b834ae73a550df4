// The editor's text is identical to the shared one, so that positions match. In files with CR LF each line thus ends in
// a CR, which is hidden here and treated as one character with its LF.

import { indentService } from "@codemirror/language"
import {
  type ChangeSpec,
  countColumn,
  EditorSelection,
  EditorState,
  type Extension,
  Prec,
  type Text,
  type Transaction
} from "@codemirror/state"
import { Decoration, EditorView, ViewPlugin } from "@codemirror/view"

const hiddenText = Decoration.replace({})

const hideReturns = ViewPlugin.define(
  (view) => ({
    returns: visibleReturns(view),
    update({ docChanged, viewportChanged }) {
      if (docChanged || viewportChanged) this.returns = visibleReturns(view)
    }
  }),
  { decorations: ({ returns }) => returns }
)

export const lineEndings: Extension = [
  EditorState.lineSeparator.of("\n"),
  // The default indentation would count the CR of an empty line as a blank.
  indentService.of(({ state }, at) => countColumn(/^[ \t]*/.exec(state.doc.lineAt(at).text)![0], state.tabSize)),
  EditorView.clipboardInputFilter.of((text) => text.replace(/\r\n?/g, "\n")),
  hideReturns,
  Prec.highest(EditorView.domEventHandlers({ keydown: stepOverReturn })),
  // CodeMirror runs the later filter first.
  EditorState.transactionFilter.of(keepCursorBeforeReturn),
  EditorState.transactionFilter.of(keepBreaksWhole)
]

export function* linesBetween(text: Text, from: number, to: number) {
  const last = text.lineAt(to).number
  for (let number = text.lineAt(from).number; number <= last; number++) yield text.line(number)
}

function visibleReturns({ state: { doc }, viewport }: EditorView) {
  const lines = [...linesBetween(doc, viewport.from, viewport.to)]
  return Decoration.set(lines.filter(({ text }) => text.endsWith("\r")).map(({ to }) => hiddenText.range(to - 1, to)))
}

/** Moves the cursor behind the CR, where the key's own command continues. An atomic range would misplace clicks. */
function stepOverReturn({ key }: KeyboardEvent, view: EditorView) {
  if (key !== "ArrowRight" && key !== "Delete") return
  const { doc, selection } = view.state
  const moved = mapSelection(selection, (position) => (isInsideBreak(doc, position + 1) ? position + 1 : position))
  if (!moved || (key === "Delete" && !selection.main.empty)) return
  view.dispatch({ selection: moved, filter: false })
  // If no command follows, as in a locked editor, this moves the cursor back.
  queueMicrotask(() => view.dispatch({}))
}

function keepCursorBeforeReturn(transaction: Transaction) {
  const { newDoc, newSelection } = transaction
  const selection = mapSelection(newSelection, (position) =>
    isInsideBreak(newDoc, position) ? position - 1 : position
  )
  return selection ? [transaction, { selection, sequential: true }] : transaction
}

/** New line breaks get the kind that their line has, and deleting a line break also deletes its CR. */
function keepBreaksWhole(transaction: Transaction) {
  const [before, after] = [transaction.startState.doc, transaction.newDoc]
  const changes: ChangeSpec[] = []
  transaction.changes.iterChangedRanges((oldFrom, oldTo, from, to) => {
    const line = before.lineAt(oldFrom)
    // The last line has no break, so the one before it counts.
    if (!isInsideBreak(before, line.number < before.lines ? line.to : line.from - 1)) return
    for (const edge of new Set([from, to]))
      if (isAfterLoneReturn(after, edge)) changes.push({ from: edge - 1, to: edge })
    for (const { to: end } of linesBetween(after, from, to))
      if (end < to && !isInsideBreak(after, end)) changes.push({ from: end, insert: "\r" })
    // Commands see the CR as part of the line: they treat it as a blank, or insert text between CR and LF.
    if (!isInsideBreak(before, oldTo) || isInsideBreak(after, to)) return
    const isBreakMeant = transaction.isUserEvent("delete.forward") && oldTo - oldFrom === 1
    changes.push(isBreakMeant ? { from: to, to: to + 1 } : { from: to, insert: "\r" })
  })
  return changes.length > 0 ? [transaction, { changes, sequential: true }] : transaction
}

/** Returns undefined if no position changes. */
function mapSelection({ ranges, mainIndex }: EditorSelection, move: (position: number) => number) {
  if (ranges.every(({ from, to }) => move(from) === from && move(to) === to)) return undefined
  const moved = ranges.map(({ anchor, head, goalColumn }) =>
    EditorSelection.range(move(anchor), move(head), goalColumn)
  )
  return EditorSelection.create(moved, mainIndex)
}

const isAfterLoneReturn = (text: Text, position: number) =>
  position > 0 && /^\r(?!\n)/.test(text.sliceString(position - 1, position + 1))

const isInsideBreak = (text: Text, position: number) =>
  position > 0 && text.sliceString(position - 1, position + 1) === "\r\n"
