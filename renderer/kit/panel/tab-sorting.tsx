// Makes existing tabs on the page draggable, without rendering anything.

import { RestrictToHorizontalAxis } from "@dnd-kit/abstract/modifiers"
import { RestrictToElement } from "@dnd-kit/dom/modifiers"
import { DragDropProvider } from "@dnd-kit/solid"
import { isSortable, useSortable } from "@dnd-kit/solid/sortable"
import { For, onMount } from "solid-js"
import { CancelOnEscape, dragPlugins, pointerSensor } from "#renderer/kit/panel/drag.ts"

interface TabSortingProps {
  keys: readonly string[]
  slotOf: (key: string) => Element | undefined
  /** Dragged tabs stay within this element. */
  list?: Element
  onDrag?: (key: string | undefined) => void
  /**
   * `to` is the index after the drop: the first of three tabs dragged to the end gives 2. A
   * canceled drag doesn't call it.
   */
  onMove: (key: string, to: number) => void
}

const sensors = [pointerSensor('button:not([role="tab"]), input')]
const plugins = dragPlugins({ x: 0.05, y: 0 })

export default function TabSorting(props: TabSortingProps) {
  // `element` is a function, so `list` is read when the restriction asks for it, and may be set
  // later.
  const modifiers = [RestrictToHorizontalAxis, RestrictToElement.configure({ element: () => props.list ?? null })]
  return (
    <DragDropProvider
      sensors={sensors}
      plugins={plugins}
      modifiers={modifiers}
      onDragStart={({ operation }) => props.onDrag?.(operation.source?.id.toString())}
      onDragEnd={({ canceled, operation: { source } }) => {
        // Clears the dragged key even after a canceled drag, and before the move is reported.
        props.onDrag?.(undefined)
        if (!canceled && isSortable(source)) props.onMove(source.id.toString(), source.index)
      }}
    >
      <CancelOnEscape />
      <For each={props.keys}>
        {(id, index) => {
          const sortable = useSortable({
            id,
            // A getter, because `For` keeps the row of a key when the order changes and only
            // updates its index.
            get index() {
              return index()
            }
          })
          // Waits for mounting, so that `slotOf` is asked after the first render.
          onMount(() => sortable.ref(props.slotOf(id)))
          return null
        }}
      </For>
    </DragDropProvider>
  )
}
