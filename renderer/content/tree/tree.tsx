import { createEffect, createMemo, createSelector, createSignal, createUniqueId, on, Show } from "solid-js"
import { type ChangeKind, normalizePath } from "#renderer/content/review/panel/review-files.ts"
import { FileTreeRowView } from "#renderer/content/tree/file-tree-row.tsx"
import type { FileTreeNode, FileTreeRow } from "#renderer/content/tree/model.ts"
import { createLiveSource, createPathSource } from "#renderer/content/tree/source.ts"
import { VirtualList } from "#renderer/content/tree/virtual-list.tsx"
import { FileIcon } from "#renderer/kit/icon/file-icon.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { encodeFilePath } from "#renderer/state/file/path.ts"

export interface FileTreeProps {
  /** The files to show. Without this prop, the tree shows the project's directory. */
  allowed?: readonly string[]
  kinds?: ReadonlyMap<string, ChangeKind> | undefined
  /** The selected file. The folders above it are opened. */
  active?: string | undefined
  /** Whether files can be dragged to the message box. True unless given. */
  draggable?: boolean
  onFileClick?: (node: FileTreeNode) => void
  /** Also called for Enter. */
  onFileDoubleClick?: (node: FileTreeNode) => void
}

/** Fills its parent and scrolls by itself. */
export function FileTree(props: FileTreeProps) {
  const tree = createFileTree(props)
  const { t } = useLanguage()
  const id = createUniqueId()
  const rowID = (path: string) => `${id}-${encodeURIComponent(path.toWellFormed())}`
  return (
    <VirtualList
      role="tree"
      // In an empty tree, nothing shows the focus.
      tabIndex={tree.cursor() ? 0 : -1}
      aria-label={t("ui.fileTree.label")}
      aria-activedescendant={tree.cursor() ? rowID(tree.cursor()!) : undefined}
      on:keydown={tree.onKeyDown}
      items={tree.rows()}
      keyOf={(row) => row.node.path}
      target={tree.target()}
    >
      {(row) => {
        const node = () => row().node
        const isFile = () => node().type === "file"
        return (
          <FileTreeRowView
            id={rowID(node().path)}
            expanded={isFile() ? undefined : tree.isExpanded(node().path)}
            path={node().path}
            name={node().name}
            level={row().level}
            kind={props.kinds?.get(node().path)}
            selected={tree.isActive(node().path)}
            highlighted={tree.isCursor(node().path)}
            ignored={node().ignored}
            onDragStart={props.draggable === false ? undefined : (event) => startFileDrag(event, node())}
            onClick={() => tree.activate(node())}
            onDoubleClick={() => isFile() && props.onFileDoubleClick?.(node())}
          >
            <Show when={!isFile()} fallback={<FileIcon node={node()} mono={node().ignored} />}>
              <Icon name={tree.isExpanded(node().path) ? "chevron-down" : "chevron-right"} />
            </Show>
          </FileTreeRowView>
        )
      }}
    </VirtualList>
  )
}

/** The focus stays on the tree, and a cursor moves instead, as rows leave the page when they are scrolled away. */
function createFileTree(props: FileTreeProps) {
  const source = "allowed" in props ? createPathSource(() => props.allowed ?? []) : createLiveSource()
  const activePath = createMemo(() => props.active && normalizePath(props.active))
  const [cursorPath, setCursorPath] = createSignal<string>()
  const [target, setTarget] = createSignal<{ key: string }>()
  const cursorIndex = createMemo(() =>
    Math.max(
      0,
      source.rows().findIndex((row) => row.node.path === cursorPath())
    )
  )
  const cursor = () => source.rows()[cursorIndex()]?.node.path

  const isActive = createSelector(activePath)
  const isCursor = createSelector(cursor)

  function moveCursor(path: string) {
    setCursorPath(path)
    setTarget({ key: path })
  }

  createEffect(
    on(activePath, async (path) => {
      if (!path) return
      await source.reveal(path)
      if (path === activePath()) moveCursor(path)
    })
  )

  function activate(node: FileTreeNode, onFile = props.onFileClick) {
    setCursorPath(node.path)
    if (node.type === "directory") source.toggle(node.path)
    else onFile?.(node)
  }

  function onKeyDown(event: KeyboardEvent) {
    if (isComposing(event) || event.ctrlKey || event.metaKey || event.altKey) return
    const step = findTreeStep(event.key, source.rows(), cursorIndex(), source.isExpanded)
    if (!step) return
    event.preventDefault()
    if (step.moveTo) moveCursor(step.moveTo.node.path)
    if (step.activate) activate(step.activate.node, event.key === "Enter" ? props.onFileDoubleClick : undefined)
  }

  return { ...source, cursor, target, isActive, isCursor, activate, onKeyDown }
}

/** Starts to drag a file. The message box turns a dropped text that begins with "file:" into a mention. */
function startFileDrag({ dataTransfer, currentTarget }: DragEvent & { currentTarget: Element }, node: FileTreeNode) {
  if (!dataTransfer) return
  dataTransfer.setData("text/plain", `file:${node.path}`)
  dataTransfer.setData("text/uri-list", `file://${encodeFilePath(node.absolute)}`)
  dataTransfer.effectAllowed = "copy"
  const image = buildDragImage(currentTarget)
  if (!image) return
  dataTransfer.setDragImage(document.body.appendChild(image), 0, 12)
  // The browser captures the image only after this event.
  setTimeout(() => image.remove())
}

function buildDragImage(row: Element) {
  const icon = row.querySelector('[data-component="file-icon"], svg')
  const name = row.querySelector('[data-slot="file-row-name"]')
  if (!icon || !name) return undefined
  const chip = document.createElement("div")
  chip.dataset["component"] = "file-drag-image"
  chip.append(icon.cloneNode(true), name.cloneNode(true))
  return chip
}

/** An empty step handles the key, but changes nothing. */
interface TreeStep {
  moveTo?: FileTreeRow | undefined
  /** Opens or closes a folder, or selects a file. */
  activate?: FileTreeRow
}

/** Returns what a key does on the row at `index`, or undefined for a key that the tree doesn't handle. */
function findTreeStep(
  key: string,
  rows: readonly FileTreeRow[],
  index: number,
  isExpanded: (folder: string) => boolean
): TreeStep | undefined {
  const [row, next] = [rows[index], rows[index + 1]]
  if (!row) return undefined
  const isFolder = row.node.type === "directory"
  const isOpen = isFolder && isExpanded(row.node.path)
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
