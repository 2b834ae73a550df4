// Computes the visible rows of a tree, and what each key does in them.

import type { JSX } from "solid-js"

export interface TreeNode {
  id: string
  label: string
  /** Defined for folders, even if they are empty. */
  children?: readonly TreeNode[] | undefined
  /** A disabled file can't be chosen. A disabled folder still opens. */
  disabled?: boolean | undefined
  meta?: JSX.Element
}

interface TreeRow {
  node: TreeNode
  parent: TreeNode | undefined
}

/** An empty step means that the key is handled, but changes nothing. */
interface TreeStep {
  focus?: TreeNode | undefined
  activate?: TreeNode
}

export const visibleRows = (nodes: readonly TreeNode[], open: ReadonlySet<string>, parent?: TreeNode): TreeRow[] =>
  nodes.flatMap((node) => [
    { node, parent },
    ...(open.has(node.id) ? visibleRows(node.children ?? [], open, node) : [])
  ])

export function ancestorIds(nodes: readonly TreeNode[], id: string): string[] | undefined {
  for (const node of nodes) {
    if (node.id === id) return []
    const below = ancestorIds(node.children ?? [], id)
    if (below) return [node.id, ...below]
  }
}

/** Returns undefined for keys that the tree doesn't handle. */
export function treeStep(key: string, id: string, rows: TreeRow[], open: ReadonlySet<string>): TreeStep | undefined {
  const index = rows.findIndex((row) => row.node.id === id)
  if (!rows[index]) return
  const { node, parent } = rows[index]
  const focusStep = (row: TreeRow | undefined) => row && { focus: row.node }
  switch (key) {
    case "ArrowDown":
      return focusStep(rows[index + 1])
    case "ArrowUp":
      return focusStep(rows[index - 1])
    case "Home":
      return focusStep(rows[0])
    case "End":
      return focusStep(rows.at(-1))
    case "ArrowRight":
      return node.children && (open.has(id) ? { focus: node.children[0] } : { activate: node })
    case "ArrowLeft":
      return node.children && open.has(id) ? { activate: node } : { focus: parent }
    case "Enter":
    case " ":
      return node.children || !node.disabled ? { activate: node } : undefined
  }
}
