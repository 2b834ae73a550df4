// The editor holds a file unit for unit, so that its positions are those of the shared text. A line of a CR LF file
// therefore ends in a CR, which is hidden here and made to behave as one with its LF.

import {
  EditorSelection,
  EditorState,
  type Extension,
  type Range,
  type Text,
  type Transaction
} from "@codemirror/state"
import { Decoration, EditorView, ViewPlugin, type ViewUpdate } from "@codemirror/view"

const hidden = Decoration.replace({})

const hideReturns = ViewPlugin.fromClass(
  class {
    returns = Decoration.none
    breaks = Decoration.none

    constructor(view: EditorView) {
      this.find(view)
    }

    update(update: ViewUpdate) {
      if (update.docChanged || update.viewportChanged) this.find(update.view)
    }

    find({ state: { doc }, viewport }: EditorView) {
      const [returns, breaks]: [Range<Decoration>[], Range<Decoration>[]] = [[], []]
      for (const { to } of linesBetween(doc, viewport.from, viewport.to)) {
        if (!isInsideBreak(doc, to)) continue
        returns.push(hidden.range(to - 1, to))
        breaks.push(hidden.range(to - 1, to + 1))
      }
      this.returns = Decoration.set(returns)
      this.breaks = Decoration.set(breaks)
    }
  },
  {
    decorations: (plugin) => plugin.returns,
    provide: (plugin) => EditorView.atomicRanges.of((view) => view.plugin(plugin)?.breaks ?? Decoration.none)
  }
)

export const lineEndings: Extension = [
  EditorState.lineSeparator.of("\n"),
  EditorView.clipboardInputFilter.of((text) => text.replace(/\r\n?/g, "\n")),
  hideReturns,
  // The later filter runs first.
  EditorState.transactionFilter.of(keepCursorBeforeReturn),
  EditorState.transactionFilter.of(completeBreaks)
]

/** A line break that is typed or pasted is of the kind that its line has. */
function completeBreaks(transaction: Transaction) {
  const [before, after] = [transaction.startState.doc, transaction.newDoc]
  const missing = new Set<number>()
  transaction.changes.iterChangedRanges((oldFrom, _, from, to) => {
    const line = before.lineAt(oldFrom)
    // The last line has no break of its own.
    if (!isInsideBreak(before, line.number < before.lines ? line.to : line.from - 1)) return
    for (const { to: end } of linesBetween(after, from, to))
      if (end < to && !isInsideBreak(after, end)) missing.add(end)
  })
  if (missing.size === 0) return transaction
  return [transaction, { changes: [...missing].map((from) => ({ from, insert: "\r" })), sequential: true }]
}

function keepCursorBeforeReturn(transaction: Transaction) {
  const { newDoc, newSelection } = transaction
  const outside = (position: number) => (isInsideBreak(newDoc, position) ? position - 1 : position)
  if (newSelection.ranges.every(({ from, to }) => outside(from) === from && outside(to) === to)) return transaction
  const ranges = newSelection.ranges.map(({ anchor, head, goalColumn }) =>
    EditorSelection.range(outside(anchor), outside(head), goalColumn)
  )
  return [transaction, { selection: EditorSelection.create(ranges, newSelection.mainIndex), sequential: true }]
}

const isInsideBreak = (text: Text, position: number) =>
  position > 0 && text.sliceString(position - 1, position + 1) === "\r\n"

export function* linesBetween(text: Text, from: number, to: number) {
  const last = text.lineAt(to).number
  for (let number = text.lineAt(from).number; number <= last; number++) yield text.line(number)
}
