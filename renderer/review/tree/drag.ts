import type { FileTreeV2Node } from "#renderer/review/tree/model.ts"
import { encodeFilePath } from "#renderer/state/file/path.ts"

/** The composer makes a mention of a dropped text that begins with "file:". */
export function startFileDrag(
  { dataTransfer, currentTarget }: DragEvent & { currentTarget: Element },
  node: FileTreeV2Node
) {
  if (!dataTransfer) return
  dataTransfer.setData("text/plain", `file:${node.path}`)
  dataTransfer.setData("text/uri-list", `file://${encodeFilePath(node.absolute)}`)
  dataTransfer.effectAllowed = "copy"
  const image = buildDragImage(currentTarget)
  if (!image) return
  dataTransfer.setDragImage(document.body.appendChild(image), 0, 12)
  // The browser takes its picture when this event is over.
  setTimeout(() => image.remove())
}

function buildDragImage(row: Element) {
  const [icon, name] = [
    row.querySelector('[data-component="file-icon"], svg'),
    row.querySelector('[data-slot="file-row-name"]')
  ]
  if (!icon || !name) return undefined
  const chip = document.createElement("div")
  chip.dataset["component"] = "file-drag-image"
  chip.append(icon.cloneNode(true), name.cloneNode(true))
  return chip
}
