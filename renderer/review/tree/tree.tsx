/*
 * Shows a file tree that is worked by mouse and keyboard. `createFileTree` joins a source of rows
 * with a cursor, and `FileTreeV2` draws those rows through `RowWindow`. Clicks and keys both end
 * in `activate`, which toggles a folder or hands a file to the caller. A change of the active file
 * opens the folders above it first and moves the cursor afterwards.
 */
import { createEffect, createMemo, createSelector, createSignal, createUniqueId, on, Show } from "solid-js"
import { FileIcon } from "#renderer/kit/icon/file/file-icon.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { type ChangeKind, normalizePath } from "#renderer/review/panel/kinds.ts"
import { startFileDrag } from "#renderer/review/tree/drag.ts"
import { FileTreeNodeV2 } from "#renderer/review/tree/file-tree-row.tsx"
import { treeStep } from "#renderer/review/tree/keys.ts"
import type { FileTreeV2Node } from "#renderer/review/tree/model.ts"
import { createLiveSource, createPathSource } from "#renderer/review/tree/source.ts"
import { RowWindow } from "#renderer/review/tree/window.tsx"

export interface FileTreeProps {
  /** The files to show. A tree that is made without them shows the directory. */
  allowed?: readonly string[]
  kinds?: ReadonlyMap<string, ChangeKind> | undefined
  /** The folders above it open by themselves. */
  active?: string | undefined
  /** Onto the composer; on unless this is false. */
  draggable?: boolean
  onFileClick?: (node: FileTreeV2Node) => void
  /** Enter does the same. */
  onFileDoubleClick?: (node: FileTreeV2Node) => void
}

/** Fills its parent and scrolls by itself. */
export function FileTreeV2(props: FileTreeProps) {
  const [tree, { t }, id] = [createFileTree(props), useI18n(), createUniqueId()]
  // `encodeURIComponent` throws on a lone surrogate, hence `toWellFormed`. Encoding also removes
  // spaces, which an ID reference can't contain: `a b.ts` ends as `a%20b.ts`.
  const rowID = (path: string) => `${id}-${encodeURIComponent(path.toWellFormed())}`
  return (
    <RowWindow
      role="tree"
      tabIndex={0}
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
          <FileTreeNodeV2
            id={rowID(node().path)}
            expanded={isFile() ? undefined : tree.expanded(node().path)}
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
              <Icon name={tree.expanded(node().path) ? "chevron-down" : "chevron-right"} />
            </Show>
          </FileTreeNodeV2>
        )
      }}
    </RowWindow>
  )
}

/** The focus stays on the tree, because a row leaves the page when it is scrolled away. */
function createFileTree(props: FileTreeProps) {
  // The kind of source is chosen once, by the presence of the prop and not its value:
  // `allowed={undefined}` gives an empty tree, not the directory. Later changes to the list are
  // still followed.
  const source = "allowed" in props ? createPathSource(() => props.allowed ?? []) : createLiveSource()
  const active = createMemo(() => props.active && normalizePath(props.active))
  const [visited, setVisited] = createSignal<string>()
  const [target, setTarget] = createSignal<{ key: string }>()
  // If the visited row is gone, say inside a folder that was closed, `findIndex` gives -1 and the
  // cursor falls back to row 0. With no rows at all, `cursor` is undefined.
  const position = createMemo(() =>
    Math.max(
      0,
      source.rows().findIndex((row) => row.node.path === visited())
    )
  )
  const cursor = () => source.rows()[position()]?.node.path

  // With selectors, a move updates just the rows that gain or lose the mark, not the whole list.
  const isActive = createSelector(active)
  const isCursor = createSelector(cursor)

  function moveTo(path: string) {
    setVisited(path)
    // A new object each time notifies `RowWindow` even when the path is the same as before.
    setTarget({ key: path })
  }

  createEffect(
    on(active, async (path) => {
      if (!path) return
      await source.reveal(path)
      // Listing folders takes time, and another file may have become active meanwhile. Its own run
      // moves the cursor then.
      if (path === active()) moveTo(path)
    })
  )

  function activate(node: FileTreeV2Node, onFile = props.onFileClick) {
    setVisited(node.path)
    if (node.type === "directory") source.toggle(node.path)
    else onFile?.(node)
  }

  function onKeyDown(event: KeyboardEvent) {
    if (isComposing(event) || event.ctrlKey || event.metaKey || event.altKey) return
    const step = treeStep(event.key, source.rows(), position(), source.expanded)
    if (!step) return
    // An empty step counts too, so an arrow key at the end of the tree doesn't scroll the page.
    event.preventDefault()
    if (step.moveTo) moveTo(step.moveTo.node.path)
    // Passing undefined selects the default of `onFile`, so Space acts like a click, and so does
    // Enter when there is no double-click handler.
    if (step.activate) activate(step.activate.node, event.key === "Enter" ? props.onFileDoubleClick : undefined)
  }

  return { ...source, cursor, target, isActive, isCursor, activate, onKeyDown }
}
