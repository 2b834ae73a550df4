// Selects and copies the rows of a table that draws only those in view.

import { createSignal, onCleanup } from "solid-js"
import { removeMarks, splitCrossedOut } from "#common/document/text-marks.ts"
import { cellKey, type Sheet } from "#renderer/content/artifact/sheet/sheet.ts"
import type { CopiedTable } from "#renderer/content/copy.ts"
import { sameItems } from "#renderer/kit/same-items.ts"

/** Returns the rows at both ends of the selection, which would shrink if they were no longer drawn. */
export function followSelectedRows() {
  const [rows, setRows] = createSignal<readonly number[]>([], { equals: sameItems })
  function updateRows() {
    const { anchorNode, focusNode } = getSelection() ?? {}
    setRows([rowOf(anchorNode), rowOf(focusNode)].flatMap((row) => (row ? indexOf(row) : [])))
  }
  document.addEventListener("selectionchange", updateRows)
  onCleanup(() => document.removeEventListener("selectionchange", updateRows))
  return rows
}

/** Drawing other rows may move the selected ones within the page, and the browser then forgets their selection. */
export function keepSelection(drawRows: () => void) {
  const selection = getSelection()
  const { anchorNode, anchorOffset = 0, focusNode, focusOffset = 0 } = selection ?? {}
  drawRows()
  const isLost = selection?.anchorNode !== anchorNode || selection?.focusNode !== focusNode
  if (isLost && anchorNode && focusNode) selection?.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset)
}

/**
 * Returns the selected rows, drawn or not. They are complete, so that each cell stays in its column. Returns undefined
 * unless there are several, because a part of a single row can be copied.
 */
export function copySelectedRows(sheet: Sheet, columns: number, selected: StaticRange): CopiedTable | undefined {
  // The selection of a paragraph before the table ends at its start.
  if (selected.endContainer instanceof HTMLTableElement) return undefined
  const start = rowOf(selected.startContainer)
  const end = rowOf(selected.endContainer)
  const first = start ? indexOf(start) + (hasSelectedText(start, selected) ? 0 : 1) : 0
  const last = end ? indexOf(end) - (hasSelectedText(end, selected) ? 0 : 1) : sheet.rows.length - 1
  return first < last ? copyRows(sheet, columns, first, last) : undefined
}

function rowOf(node: Node | null | undefined) {
  const element = node instanceof Element ? node : node?.parentElement
  return element?.closest<HTMLTableRowElement>('[data-component="artifact-sheets"] [aria-rowindex]')
}

const indexOf = (row: HTMLTableRowElement) => Number(row.ariaRowIndex) - 2

/** A selection may end before the first character of a row, or start after the last one. */
function hasSelectedText(
  row: HTMLTableRowElement,
  { startContainer, startOffset, endContainer, endOffset }: StaticRange
) {
  const range = new Range()
  range.selectNodeContents(row)
  const rowNumber = row.cells[0]!
  range.setStartAfter(rowNumber)
  if (row.contains(startContainer)) range.setStart(startContainer, startOffset)
  if (row.contains(endContainer)) range.setEnd(endContainer, endOffset)
  return range.toString() !== ""
}

function copyRows(sheet: Sheet, columns: number, first: number, last: number) {
  const table = document.createElement("table")
  const lines: string[] = []
  for (let row = first; row <= last; row++) {
    const texts = Array.from({ length: columns }, (_, column) => sheet.rows[row]?.[column] ?? "")
    // Spreadsheet programs begin a new cell at each tab and a new row at each line break.
    lines.push(texts.map((text) => removeMarks(text).replace(/\s+/g, " ")).join("\t"))
    const line = table.insertRow()
    for (const [column, text] of texts.entries()) {
      const span = sheet.spans?.get(cellKey(row, column))
      if (span === 0) continue
      const cell = line.insertCell()
      cell.append(...splitCrossedOut(text).map(copyPiece))
      if (span) cell.colSpan = span
    }
  }
  return { table, text: lines.join("\n") }
}

function copyPiece({ text, isCrossedOut }: { text: string; isCrossedOut: boolean }) {
  if (!isCrossedOut) return text
  const piece = document.createElement("s")
  piece.textContent = text
  return piece
}
