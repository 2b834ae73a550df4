// Keeps selected text marked when it is no longer the browser's selection, or its rows are replaced.

import { rangeIn } from "#renderer/content/copy.ts"
import type { Line } from "#renderer/content/file/code/code-content.ts"
import { lineOfNode } from "#renderer/content/file/code/code-rows.ts"
import type { CodeView } from "#renderer/content/file/code/code-view.ts"
import { drawnRanges, type Match } from "#renderer/content/file/find/matches.ts"
import type { LinePlace } from "#renderer/content/file/props.ts"

export interface SelectedText {
  text: string
  /** What is selected of each line. */
  pieces: readonly Match[]
}

export function selectedTextIn(root: ShadowRoot): SelectedText {
  const selection = getSelection()
  const [selected] = selection?.getComposedRanges({ shadowRoots: [root] }) ?? []
  if (!selection || !selected) return { text: "", pieces: [] }
  const selectedRange = new Range()
  selectedRange.setStart(selected.startContainer, selected.startOffset)
  selectedRange.setEnd(selected.endContainer, selected.endOffset)
  const pieces = [...root.querySelectorAll("[data-line]")].flatMap((row) => {
    const line = lineOfNode(row)
    return line && selectedRange.intersectsNode(row) ? { ...line, ...offsetsIn(row, selectedRange) } : []
  })
  return { text: selection.toString(), pieces }
}

/**
 * Returns the text of a selection that contains the start or end of the view, with the rows that aren't drawn. Returns
 * undefined for any other selection. `anchor` is the line in which the last selection of this view began.
 */
export function textToEdge(codeView: CodeView, selected: StaticRange, anchor: LinePlace | undefined) {
  const root = codeView.root()
  const code = root?.querySelector("pre")
  if (!root || !code) return undefined
  const range = rangeIn(root, selected)
  const hasStart = range.comparePoint(code, 0) === 0
  const hasEnd = range.comparePoint(code, code.childNodes.length) === 0
  if (hasStart && hasEnd) return textOfLines(linesIn(codeView))
  if (!hasStart && !hasEnd) return undefined
  const node = hasStart ? range.endContainer : range.startContainer
  const drawn = lineOfNode(node)
  // The row in which the selection began may have been removed.
  const isAnchor = (getSelection()?.direction === "backward") === hasStart
  const edge = (isAnchor && anchor) || drawn
  const row = edge && codeView.rowIndex(edge)
  if (row === undefined) return undefined
  const lines = hasStart ? linesIn(codeView, 0, row) : linesIn(codeView, row)
  const element = (node instanceof Element ? node : node.parentElement)?.closest("[data-line]")
  const { start, end } = element ? offsetsIn(element, range) : { start: 0, end: undefined }
  const isEdge = ({ lineNumber, side = "additions" }: Line) => lineNumber === drawn?.lineNumber && side === drawn.side
  return textOfLines(lines.map((line) => (isEdge(line) ? { ...line, text: line.text.slice(start, end) } : line)))
}

/** Returns the visible lines of these rows, without their line breaks. */
export const linesIn = ({ lines, rowIndex, isFolded }: CodeView, first = 0, last = Infinity) =>
  [...lines()]
    .filter((line) => {
      const row = rowIndex(line) ?? -1
      return row >= first && row <= last && !isFolded(line)
    })
    .map((line) => ({ ...line, text: line.text.replace(/\r?\n$/, "") }))

export const textOfLines = (lines: readonly Line[]) => lines.map(({ text }) => text).join("\n")

/** Without a text, removes the mark. A page has only one selection. */
export function markSelectedText(root?: ShadowRoot, text?: SelectedText) {
  if (!("highlights" in CSS)) return
  if (root && text)
    CSS.highlights.set("kestrune-selected-text", new Highlight(...drawnRanges(root, text.pieces).values()))
  else CSS.highlights.delete("kestrune-selected-text")
}

/** Makes the text the browser's selection again, as far as its rows are drawn. */
export function selectText(root: ShadowRoot, pieces: readonly Match[]) {
  const ranges = [...drawnRanges(root, pieces).values()]
  const first = ranges[0]
  const last = ranges.at(-1)
  if (!first || !last) return
  getSelection()?.setBaseAndExtent(first.startContainer, first.startOffset, last.endContainer, last.endOffset)
}

function offsetsIn(row: Element, { startContainer, startOffset, endContainer, endOffset }: Range) {
  const before = new Range()
  before.selectNodeContents(row)
  const length = before.toString().length
  const offsetOf = (node: Node, offset: number) => {
    before.setEnd(node, offset)
    return before.toString().length
  }
  return {
    start: row.contains(startContainer) ? offsetOf(startContainer, startOffset) : 0,
    end: row.contains(endContainer) ? offsetOf(endContainer, endOffset) : length
  }
}
