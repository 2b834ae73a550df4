// Selects lines by keyboard while the viewer itself has the focus.

import type { Accessor } from "solid-js"
import type { CodeView } from "#renderer/content/file/code/code-view.ts"
import type { LinePlace } from "#renderer/content/file/props.ts"
import { rangeBetween } from "#renderer/content/file/selection/range.ts"
import { latinKey } from "#renderer/kit/keyboard.ts"
import { equalSelectedLines, type SelectedLineRange } from "#renderer/state/file/selection.ts"

interface Selection {
  /** Whether lines can be selected. Otherwise only their text can. */
  isEnabled(): boolean
  current(): SelectedLineRange | null
  select(range: SelectedLineRange): void
  selectAll(range: SelectedLineRange): void
  end(range: SelectedLineRange): void
}

/** Arrow keys move the selection, or extend it with Shift. Enter acts like the end of a drag. */
export function createLineKeys(view: Accessor<CodeView | undefined>, selection: Selection) {
  let lastMove: { anchor: LinePlace; head: LinePlace; range: SelectedLineRange | null } | undefined

  /** Returns the end that stays and the end that moves. */
  function endsOf(range: SelectedLineRange) {
    if (lastMove && equalSelectedLines(lastMove.range, range)) return lastMove
    const { start, end, side, endSide = side } = range
    return { anchor: { lineNumber: start, side }, head: { lineNumber: end, side: endSide } }
  }

  function move(codeView: CodeView, offset: number, isExtending: boolean) {
    const lines = [...codeView.lines()].filter((line) => !codeView.isFolded(line))
    const range = selection.current()
    // A comment clears the selection. The next one starts where it was.
    const before = range ? endsOf(range) : lastMove
    const row = before && codeView.rowIndex(before.head)
    const at = before ? lines.findIndex((line) => codeView.rowIndex(line) === row) : -1
    const head = lines[Math.min(Math.max(at + offset, 0), lines.length - 1)]
    if (!head) return
    const anchor = isExtending && range && before ? before.anchor : head
    selection.select(rangeBetween(anchor, head))
    lastMove = { anchor, head, range: selection.current() }
    codeView.scrollToLine(head, () => {}, "nearest")
  }

  /** Replaces the browser's own "select all", which would take only the drawn rows, and everything around them. */
  function selectAll(codeView: CodeView) {
    const lines = [...codeView.lines()].filter((line) => !codeView.isFolded(line))
    const first = lines[0]
    const last = lines.findLast(({ text }) => text)
    if (first && last) selection.selectAll(rangeBetween(first, last))
  }

  return (event: KeyboardEvent) => {
    const codeView = view()
    const range = selection.current()
    if (event.target !== event.currentTarget || event.altKey || !codeView?.isReady()) return
    const offset = { ArrowUp: -1, ArrowDown: 1 }[event.key]
    const isCommand = event.ctrlKey || event.metaKey
    if (isCommand && latinKey(event) === "a") selectAll(codeView)
    else if (isCommand || !selection.isEnabled()) return
    else if (offset) move(codeView, offset, event.shiftKey)
    else if (event.key === "Enter" && range) selection.end(range)
    else return
    event.preventDefault()
  }
}
