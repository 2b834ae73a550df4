// Makes the tabs that are already on the page draggable. It draws nothing itself.

import { RestrictToHorizontalAxis } from "@dnd-kit/abstract/modifiers"
import { AutoScroller, Cursor, Feedback, PointerActivationConstraints, PointerSensor } from "@dnd-kit/dom"
import { RestrictToElement } from "@dnd-kit/dom/modifiers"
import { DragDropProvider, useDragDropManager } from "@dnd-kit/solid"
import { isSortable, useSortable } from "@dnd-kit/solid/sortable"
import { For, onCleanup, onMount } from "solid-js"

interface TabSortingProps {
  keys: readonly string[]
  slotOf: (key: string) => Element | undefined
  /** A dragged tab stays inside it. */
  list?: Element
  onDrag?: (key: string | undefined) => void
  onMove: (key: string, to: number) => void
}

const sensors = [
  PointerSensor.configure({
    // A finger that moves at once means to scroll the row.
    activationConstraints: ({ pointerType }) => [
      pointerType === "touch"
        ? new PointerActivationConstraints.Delay({ value: 250, tolerance: 5 })
        : new PointerActivationConstraints.Distance({ value: 4 })
    ],
    preventActivation: ({ target }) =>
      target instanceof Element && target.closest('button:not([role="tab"]), input') !== null
  })
]
// Without the library's accessibility plugin, which would turn each link into a button and speak English.
const plugins = [AutoScroller.configure({ acceleration: 8, threshold: { x: 0.05, y: 0 } }), Cursor, Feedback]

export default function TabSorting(props: TabSortingProps) {
  const modifiers = [RestrictToHorizontalAxis, RestrictToElement.configure({ element: () => props.list ?? null })]
  return (
    <DragDropProvider
      sensors={sensors}
      plugins={plugins}
      modifiers={modifiers}
      onDragStart={({ operation }) => props.onDrag?.(operation.source?.id.toString())}
      onDragEnd={({ canceled, operation: { source } }) => {
        props.onDrag?.(undefined)
        if (!canceled && isSortable(source)) props.onMove(source.id.toString(), source.index)
      }}
    >
      <CancelOnEscape />
      <For each={props.keys}>
        {(id, index) => {
          const sortable = useSortable({
            id,
            get index() {
              return index()
            }
          })
          onMount(() => sortable.ref(props.slotOf(id)))
          return null
        }}
      </For>
    </DragDropProvider>
  )
}

/** The library hears Escape only after the focused editor, where it would also stop a running answer. */
function CancelOnEscape() {
  const drag = useDragDropManager()
  function cancel(event: KeyboardEvent) {
    if (event.key !== "Escape" || !drag?.dragOperation.status.dragging) return
    event.stopPropagation()
    drag.actions.stop({ canceled: true })
  }
  addEventListener("keydown", cancel, true)
  onCleanup(() => removeEventListener("keydown", cancel, true))
  return null
}
