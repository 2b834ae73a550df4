// Keeps selected text marked when it is no longer the browser's selection, or its rows are replaced.

import { lineOfNode } from "#renderer/review/file/code/code-rows.ts"
import { drawnRanges, type Match } from "#renderer/review/file/find/matches.ts"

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
