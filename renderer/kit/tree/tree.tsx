/*
 * Draws nested nodes as a keyboard-operable tree. `createTree` holds the state that the levels
 * share: the ids of open folders and the id of the focused row. `Level` and `Branch` call each
 * other to draw an open folder's children. Clicks and keys both end in `activate`, and `treeStep`
 * decides what a key does from the flat list of visible rows. Moving the focus in the document
 * sets the focused id, which in turn moves the tab stop.
 */
import { createComputed, createMemo, createSelector, createSignal, For, type JSX, Show, untrack } from "solid-js"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { flag } from "#renderer/kit/part.ts"
import { ancestorIds, type TreeNode, treeStep, visibleRows } from "#renderer/kit/tree/tree-rows.ts"
import "./tree.css"

type DragHandler = (event: DragEvent, node: TreeNode) => void

interface TreeProps {
  nodes: readonly TreeNode[]
  /** Its ancestors open automatically. */
  selectedId?: string | undefined
  /** Opens these folders too. Only the user closes folders. */
  expandedIds?: readonly string[] | undefined
  /**
   * Called for files that aren't disabled; a folder opens or closes instead.
   */
  onSelect?: (file: TreeNode) => void
  /**
   * An empty result falls back to the node's own label.
   */
  label?: (node: TreeNode, state: { expanded: boolean }) => JSX.Element
  actions?: (node: TreeNode) => JSX.Element
  /** This node shows `editor` instead of its row. */
  editingId?: string | undefined
  editor?: (node: TreeNode) => JSX.Element
  dropId?: string | undefined
  onNodeDragOver?: DragHandler
  onNodeDragLeave?: DragHandler
  onNodeDrop?: DragHandler
  "aria-label": string
  class?: string
}

export function Tree(props: TreeProps) {
  const tree = createTree(props)
  return (
    <div
      role="tree"
      data-component="tree"
      aria-label={props["aria-label"]}
      class={props.class}
      on:keydown={tree.onKeyDown}
    >
      <Level nodes={props.nodes} depth={0} tree={tree} view={props} />
    </div>
  )
}

interface LevelProps {
  depth: number
  tree: ReturnType<typeof createTree>
  view: TreeProps
}

/** Keyed by id, so that a row keeps its focus and its editor when the nodes are created again. */
function Level(props: LevelProps & { nodes: readonly TreeNode[] }) {
  // `For` compares the id strings by value, so a new node object with a known id flows into the
  // existing branch. If an id occurs twice in one level, one row is drawn, with the last such
  // node.
  const byId = createMemo(() => new Map(props.nodes.map((node) => [node.id, node])))
  return (
    <For each={[...byId().keys()]}>
      {(id) => <Show when={byId().get(id)}>{(node) => <Branch {...props} node={node()} />}</Show>}
    </For>
  )
}

function Branch(props: LevelProps & { node: TreeNode }) {
  // A file doesn't count as expanded, even if its id is in the open set.
  const expanded = createMemo(() => Boolean(props.node.children) && props.tree.open().has(props.node.id))
  // Not created again with the nodes, which would close an open menu and lose the focus.
  const actions = () => untrack(() => props.view.actions?.(props.node))
  const editor = () => untrack(() => props.view.editor?.(props.node))
  // The actions sit beside the tree item, not inside it: a click there doesn't activate the node,
  // and `onKeyDown` finds no row for their keys.
  return (
    <div role="none">
      <div
        data-slot="tree-row-area"
        data-tree-drop-target={flag(props.view.dropId === props.node.id)}
        style={{ "--depth": props.depth }}
        onDragOver={(event) => props.view.onNodeDragOver?.(event, props.node)}
        onDragLeave={(event) => props.view.onNodeDragLeave?.(event, props.node)}
        onDrop={(event) => props.view.onNodeDrop?.(event, props.node)}
      >
        <Show when={props.view.editingId !== props.node.id} fallback={<div data-slot="tree-editor">{editor()}</div>}>
          <div
            role="treeitem"
            data-tree-node
            data-tree-id={props.node.id}
            tabIndex={props.tree.isTabStop(props.node.id) ? 0 : -1}
            aria-level={props.depth + 1}
            aria-selected={props.view.selectedId === props.node.id}
            aria-expanded={props.node.children && expanded()}
            aria-disabled={props.node.disabled || undefined}
            onFocus={() => props.tree.setFocusedId(props.node.id)}
            onClick={() => props.tree.activate(props.node)}
          >
            <span data-slot="tree-disclosure">
              <Show when={props.node.children}>
                <Icon name={expanded() ? "chevron-down" : "chevron-right"} size="small" />
              </Show>
            </span>
            <span data-slot="tree-label">
              {props.view.label?.(props.node, { expanded: expanded() }) || props.node.label}
            </span>
            <Show when={props.node.meta}>{(meta) => <span data-slot="tree-meta">{meta()}</span>}</Show>
          </div>
          {actions()}
        </Show>
      </div>
      <Show when={expanded()}>
        <div role="group">
          <Level nodes={props.node.children ?? []} depth={props.depth + 1} tree={props.tree} view={props.view} />
        </div>
      </Show>
    </div>
  )
}

function createTree(props: TreeProps) {
  const [open, setOpen] = createSignal<ReadonlySet<string>>(new Set())
  const [focusedId, setFocusedId] = createSignal<string>()
  const rows = createMemo(() => visibleRows(props.nodes, open()))
  // The updater form reads the old set without tracking it. Otherwise the computations below would
  // depend on `open` and reopen a folder as soon as the user closed it.
  const openFolders = (ids: readonly string[] = []) => setOpen((before) => new Set([...before, ...ids]))

  createComputed(() => openFolders(props.expandedIds))
  // Also runs when the nodes change, so a selected file that arrives later is still revealed. For
  // a file in folder "b" inside "a", it opens "a" and "b"; an unknown id opens nothing.
  createComputed(() => props.selectedId !== undefined && openFolders(ancestorIds(props.nodes, props.selectedId)))

  // A new selection takes the tab stop from the row focused before.
  createComputed(() => setFocusedId(props.selectedId))

  // One row is always in the tab order, even after the focused one was deleted or hidden.
  const tabStopID = () => {
    // The focused row comes first, then the selected one, then the first visible row. An id inside
    // a closed folder isn't in the list and is passed over.
    const ids = rows().map((row) => row.node.id)
    return [focusedId(), props.selectedId].find((id) => id !== undefined && ids.includes(id)) ?? ids[0]
  }

  // Folders toggle even when disabled. Closing one keeps the ids of open folders inside it, so
  // they are open again when it reopens.
  function activate(node: TreeNode) {
    if (!node.children) return node.disabled ? undefined : props.onSelect?.(node)
    setOpen(
      (before) => new Set(before.has(node.id) ? [...before].filter((id) => id !== node.id) : [...before, node.id])
    )
  }

  function onKeyDown(event: KeyboardEvent & { currentTarget: Element; target: Element }) {
    const id = event.target.closest("[data-tree-node]")?.getAttribute("data-tree-id")
    // While an input method is composing, the keys belong to it.
    const step = id != null && !isComposing(event) && treeStep(event.key, id, rows(), open())
    if (!step) return
    // Also for an empty step, such as ArrowRight in an empty open folder, so that a handled key
    // doesn't scroll the page.
    event.preventDefault()
    if (step.activate) return activate(step.activate)
    // Ids are file names, so they are compared instead of being inserted into a selector.
    const elements = [...event.currentTarget.querySelectorAll<HTMLElement>("[data-tree-node]")]
    // Without a focus target no row matches, and the focus stays where it is.
    elements.find((row) => row.dataset["treeId"] === step.focus?.id)?.focus()
  }

  // Notifies only the rows that gain or lose the tab stop, instead of every row on each move.
  const isTabStop = createSelector(tabStopID)
  return { open, isTabStop, setFocusedId, activate, onKeyDown }
}
