import type { FileTreeV2Row } from "#renderer/review/tree/model.ts"

/** An empty step takes the key and changes nothing. */
interface TreeStep {
  moveTo?: FileTreeV2Row | undefined
  /** Opens or closes a folder, or chooses a file. */
  activate?: FileTreeV2Row
}

/** What a key does on the row at `index`. Nothing for a key that the tree leaves alone. */
export function treeStep(
  key: string,
  rows: readonly FileTreeV2Row[],
  index: number,
  expanded: (folder: string) => boolean
): TreeStep | undefined {
  const [row, next] = [rows[index], rows[index + 1]]
  if (!row) return undefined
  const isFolder = row.node.type === "directory"
  const isOpen = isFolder && expanded(row.node.path)
  switch (key) {
    case "ArrowDown":
      return { moveTo: next }
    case "ArrowUp":
      return { moveTo: rows[index - 1] }
    case "Home":
      return { moveTo: rows[0] }
    case "End":
      return { moveTo: rows.at(-1) }
    case "ArrowRight":
      return isFolder && !isOpen ? { activate: row } : { moveTo: next && next.level > row.level ? next : undefined }
    case "ArrowLeft":
      return isOpen ? { activate: row } : { moveTo: rows.findLast(({ level }, at) => at < index && level < row.level) }
    case "Enter":
    case " ":
      return { activate: row }
  }
}
