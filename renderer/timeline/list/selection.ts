// Finds the rows of a text selection, which stay rendered while the user scrolls. Otherwise their text would be missing
// from a copy.

import { onCleanup } from "solid-js"

/** The rows at both ends of the selection, in any order. Undefined if one end is outside the conversation. */
export type SelectedRows = readonly [string, string] | undefined

export function followSelectedRows(container: HTMLElement, onChange: (rows: SelectedRows) => void) {
  let last: SelectedRows
  function updateSelectedRows() {
    const next = selectedRows(container)
    if (next?.join() === last?.join()) return
    last = next
    onChange(next)
  }
  document.addEventListener("selectionchange", updateSelectedRows)
  onCleanup(() => document.removeEventListener("selectionchange", updateSelectedRows))
}

function selectedRows(container: HTMLElement): SelectedRows {
  const selection = getSelection()
  if (!selection || selection.isCollapsed) return undefined
  const from = keyOf(selection.anchorNode)
  const to = keyOf(selection.focusNode)
  return from !== undefined && to !== undefined ? [from, to] : undefined

  function keyOf(node: Node | null) {
    const element = node instanceof Element ? node : node?.parentElement
    const row = element?.closest<HTMLElement>("[data-timeline-key]")
    return row && container.contains(row) ? row.dataset["timelineKey"] : undefined
  }
}
