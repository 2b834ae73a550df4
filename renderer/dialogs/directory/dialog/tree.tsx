// Shows the entries of the current folder. Only the rows in view are rendered, since there may be tens of thousands.

import { createComputed, createSignal, createUniqueId, For, on, Show } from "solid-js"
import { ancestorsOf, type Folders, isFolder } from "#renderer/dialogs/directory/dialog/folders.ts"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { getFilename } from "#renderer/kit/path.ts"

/**
 * In pixels. Scrolling and the position of the drawn rows are calculated from it, so the rows must
 * really be this high.
 */
const ROW_HEIGHT = 28
/** More rows than fit into the dialog. */
const DRAWN_ROWS = 32
/**
 * Rows drawn above the top one, which leaves 26 of the 32 from the top row down.
 */
const OVERSCAN = 6
const STICKY_FOLDERS = 3

/**
 * The focus stays on the tree itself, as a focused row would be removed on scrolling away. The
 * selection is kept as a path, which stays valid when folders above it open or close.
 */
export function FolderTree(props: {
  folders: Folders
  label: string
  onSelect: (treePath: string) => void
  /** Called on a double click or Enter. */
  onOpen: (treePath: string) => void
}) {
  const id = createUniqueId()
  const [scrollTop, setScrollTop] = createSignal(0)
  const [selectedPath, setSelectedPath] = createSignal<string>()
  const rows = () => props.folders.rows()
  // Scrolled by 300 pixels, the top row is 10, and rows 4 to 35 are drawn.
  const topRow = () => Math.floor(scrollTop() / ROW_HEIGHT)
  const firstRow = () => Math.max(0, topRow() - OVERSCAN)
  // For "a/b/c/d/e" at the top these are "a/b/", "a/b/c/" and "a/b/c/d/": the innermost three.
  const stickyFolders = () => ancestorsOf(rows()[topRow()] ?? "").slice(-STICKY_FOLDERS)
  let scroller!: HTMLDivElement
  // Tree paths are relative, so in another root the same path would mean another entry.
  createComputed(
    on(
      () => props.folders.root(),
      () => setSelectedPath()
    )
  )

  // Ignores undefined, which the keys pass at either end of the list.
  function select(path: string | undefined) {
    if (path === undefined) return
    setSelectedPath(path)
    props.onSelect(path)
    const offset = rows().indexOf(path) * ROW_HEIGHT
    const coveredHeight = Math.min(ancestorsOf(path).length, STICKY_FOLDERS) * ROW_HEIGHT
    // Scrolls no further than needed. In a view of 280 pixels, row 20 with one parent starts at
    // 560: from 0 it scrolls to 308, where the row ends at the bottom, and from 600 to 532, just
    // below the sticky parent.
    scroller.scrollTop = Math.max(
      offset + ROW_HEIGHT - scroller.clientHeight,
      Math.min(scroller.scrollTop, offset - coveredHeight)
    )
  }

  function onKeyDown(event: KeyboardEvent) {
    const path = selectedPath() ?? ""
    const at = rows().indexOf(path)
    const expanded = props.folders.isExpanded(path)
    const action = {
      ArrowDown: () => select(rows()[at + 1]),
      ArrowUp: () => select(rows()[at - 1]),
      Home: () => select(rows()[0]),
      End: () => select(rows().at(-1)),
      // Right opens a closed folder and moves on from an open one. Left closes an open folder, and
      // otherwise goes to the parent.
      ArrowRight: () => isFolder(path) && (expanded ? select(rows()[at + 1]) : props.folders.toggle(path)),
      ArrowLeft: () => (expanded ? props.folders.toggle(path) : select(ancestorsOf(path).at(-1))),
      Enter: () => path && props.onOpen(path)
    }[event.key]
    if (!action || isComposing(event)) return
    event.preventDefault()
    action()
  }

  // Serves the list and the sticky parents, which react to clicks alike. Only the selected row in
  // the list gets an id, so that it stays unique.
  const Row = (row: { path: string; id?: string | undefined }) => (
    <div
      id={row.id}
      role="treeitem"
      aria-level={ancestorsOf(row.path).length + 1}
      aria-selected={selectedPath() === row.path}
      aria-expanded={isFolder(row.path) ? props.folders.isExpanded(row.path) : undefined}
      style={{ "--depth": ancestorsOf(row.path).length }}
      onClick={(event) => {
        // The second click of a double click opens the entry and must not toggle the folder again.
        if (event.detail > 1) return props.onOpen(row.path)
        if (isFolder(row.path)) props.folders.toggle(row.path)
        select(row.path)
      }}
    >
      <span data-slot="folder-disclosure">
        <Show when={isFolder(row.path)}>
          <Icon name={props.folders.isExpanded(row.path) ? "chevron-down" : "chevron-right"} size="small" />
        </Show>
      </span>
      <Icon name={isFolder(row.path) ? "folder" : "file"} />
      <span data-slot="folder-name">{getFilename(row.path)}</span>
    </div>
  )

  // The inner box is as high as all rows together, so that the scrollbar fits the whole list. Its
  // padding stands in for the rows left out above.
  return (
    <div
      ref={scroller}
      data-slot="folder-tree"
      role="tree"
      tabIndex={0}
      aria-label={props.label}
      aria-activedescendant={selectedPath() ? id : undefined}
      onScroll={() => setScrollTop(scroller.scrollTop)}
      onKeyDown={onKeyDown}
    >
      <div data-slot="folder-sticky" aria-hidden="true">
        <For each={stickyFolders()}>{(path) => <Row path={path} />}</For>
      </div>
      <div style={{ height: `${rows().length * ROW_HEIGHT}px`, "padding-top": `${firstRow() * ROW_HEIGHT}px` }}>
        <For each={rows().slice(firstRow(), firstRow() + DRAWN_ROWS)}>
          {(path) => <Row path={path} id={path === selectedPath() ? id : undefined} />}
        </For>
      </div>
    </div>
  )
}
