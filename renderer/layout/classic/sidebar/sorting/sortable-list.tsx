import { createSignal, For, type JSX, lazy, Show } from "solid-js"
import type { RowDragHandlers } from "#renderer/layout/classic/sidebar/sorting/dragging.tsx"

interface SortableListProps extends RowDragHandlers {
  /** In their order; also the rows' own ids. */
  keys: readonly string[]
  children: (key: string) => JSX.Element
}

const RowDragging = lazy(() => import("#renderer/layout/classic/sidebar/sorting/dragging.tsx"))

/** Its rows can be dragged up and down, by the part of a row that has `data-drag-handle` or else by the whole. */
export function SortableList(props: SortableListProps) {
  const [list, setList] = createSignal<HTMLUListElement>()
  // The drag library is large, and nothing can be dragged before a pointer has come.
  const [pointed, setPointed] = createSignal(false)
  return (
    <>
      <ul ref={setList} data-component="sortable-list" onPointerEnter={() => setPointed(true)}>
        <For each={props.keys}>{(key) => <li data-key={key}>{props.children(key)}</li>}</For>
      </ul>
      <Show when={pointed() && list()}>{(list) => <RowDragging {...props} list={list()} />}</Show>
    </>
  )
}
