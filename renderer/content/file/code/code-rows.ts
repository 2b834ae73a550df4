// Reads the attributes of the rows that the code view has drawn.

import type { SelectionSide } from "#renderer/state/file/selection.ts"

/** Returns the line that contains a node. Lines of a plain text count as additions. */
export function lineOfNode(node: Node) {
  const row = (node instanceof Element ? node : node.parentElement)?.closest<HTMLElement>("[data-line]")
  return row ? { lineNumber: Number(row.dataset["line"]), side: sideOf(row) } : undefined
}

/** A diff's rows carry two indexes: first that of the unified layout, then that of the split one. */
export function indexOfRow(row: HTMLElement, split: boolean) {
  const [unifiedIndex, splitIndex = unifiedIndex] = (row.dataset["lineIndex"] ?? "").split(",")
  return Number.parseInt((split ? splitIndex : unifiedIndex) ?? "", 10)
}

const sideOf = (row: HTMLElement): SelectionSide =>
  row.dataset["lineType"] === "change-deletion" || row.closest("[data-deletions]") ? "deletions" : "additions"
