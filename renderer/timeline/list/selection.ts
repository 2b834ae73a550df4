// Selected text stays in the page wherever the reader scrolls: what the page has lost is missing from a copy, silently.

import { onCleanup } from "solid-js"

/** The rows in which the selection begins and ends, in no order; none while it reaches out of the conversation. */
export type SelectedRows = readonly [string, string] | undefined

export function followSelectedRows(container: HTMLElement, onChange: (rows: SelectedRows) => void) {
  let last: SelectedRows
  function follow() {
    const next = selectedRows(container)
    if (next?.join() === last?.join()) return
    last = next
    onChange(next)
  }
  document.addEventListener("selectionchange", follow)
  onCleanup(() => document.removeEventListener("selectionchange", follow))
}

function selectedRows(container: HTMLElement): SelectedRows {
  const selection = getSelection()
  if (!selection || selection.isCollapsed) return undefined
  const [from, to] = [keyOf(selection.anchorNode), keyOf(selection.focusNode)]
  return from !== undefined && to !== undefined ? [from, to] : undefined

  function keyOf(node: Node | null) {
    const element = node instanceof Element ? node : node?.parentElement
    const row = element?.closest<HTMLElement>("[data-timeline-key]")
    return row && container.contains(row) ? row.dataset["timelineKey"] : undefined
  }
}
