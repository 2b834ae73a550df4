import { createSignal, For, type JSX, lazy, Show } from "solid-js"
import type { RowDragHandlers } from "#renderer/layout/classic/sidebar/row-dragging.tsx"

interface SortableListProps extends RowDragHandlers {
  /** The rows' ids, in display order. */
  keys: readonly string[]
  children: (key: string) => JSX.Element
}

const RowDragging = lazy(() => import("#renderer/layout/classic/sidebar/row-dragging.tsx"))

/** A list whose rows can be dragged up and down, by their `data-drag-handle` or else by the whole row. */
export function SortableList(props: SortableListProps) {
  const [list, setList] = createSignal<HTMLUListElement>()
  // The drag library is large, so it is loaded when a pointer first enters the list.
  const [hasPointerEntered, setPointerEntered] = createSignal(false)
  return (
    <>
      <ul ref={setList} data-component="sortable-list" onPointerEnter={() => setPointerEntered(true)}>
        <For each={props.keys}>{(key) => <li data-key={key}>{props.children(key)}</li>}</For>
      </ul>
      <Show when={hasPointerEntered() && list()}>{(list) => <RowDragging {...props} list={list()} />}</Show>
    </>
  )
}
