// Makes existing rows draggable. It renders only the overlay that follows the pointer.

import { type CollisionDetector, CollisionPriority, CollisionType } from "@dnd-kit/abstract"
import { RestrictToVerticalAxis } from "@dnd-kit/abstract/modifiers"
import { DragDropProvider, DragOverlay, useDraggable, useDroppable } from "@dnd-kit/solid"
import { createEffect, For, type JSX, onMount } from "solid-js"
import { CancelOnEscape, dragPlugins, pointerSensor } from "#renderer/kit/panel/drag.ts"

/** The dragged row, and the row of the same list below it. */
export interface RowDrag {
  draggable: string
  droppable: string | undefined
}

export interface RowDragHandlers {
  onDragStart: (drag: RowDrag) => void
  /** Called whenever the pointer reaches another row. The list is reordered during the drag, not at its end. */
  onDragOver: (drag: RowDrag) => void
  onDragEnd: () => void
  /** Renders what follows the pointer. */
  renderOverlay: () => JSX.Element
}

const sensors = [pointerSensor("input")]
const plugins = dragPlugins({ x: 0, y: 0.05 })

export default function RowDragging(props: RowDragHandlers & { keys: readonly string[]; list: Element }) {
  const rowOf = (key: string) => [...props.list.children].find((row) => row.getAttribute("data-key") === key)
  let startIndex = 0

  function start(drag: RowDrag) {
    startIndex = props.keys.indexOf(drag.draggable)
    props.onDragStart(drag)
  }

  /** The list was reordered during the drag, so a cancelled drag restores the old order. */
  function end({ draggable }: RowDrag, isCanceled: boolean) {
    const droppable = props.keys[startIndex]
    if (isCanceled && droppable !== draggable) props.onDragOver({ draggable, droppable })
    props.onDragEnd()
  }

  return (
    <DragDropProvider
      sensors={sensors}
      plugins={plugins}
      modifiers={[RestrictToVerticalAxis]}
      onDragStart={({ operation }) => start(dragOf(operation))}
      onDragOver={({ operation }) => props.onDragOver(dragOf(operation))}
      onDragEnd={({ operation, canceled }) => end(dragOf(operation), canceled)}
    >
      <CancelOnEscape />
      <For each={props.keys}>
        {(id) => {
          const draggable = useDraggable({ id })
          const droppable = useDroppable({ id, collisionDetector: closestCenter })
          onMount(() => {
            const row = rowOf(id)
            draggable.ref(row)
            draggable.handleRef(row?.querySelector("[data-drag-handle]") ?? row)
            droppable.ref(row)
          })
          createEffect(() => rowOf(id)?.toggleAttribute("data-dragged", draggable.isDragSource()))
          return null
        }}
      </For>
      <DragOverlay dropAnimation={null}>{props.renderOverlay()}</DragOverlay>
    </DragDropProvider>
  )
}

const dragOf = (operation: { source: { id: unknown } | null; target: { id: unknown } | null }) => ({
  draggable: String(operation.source?.id),
  droppable: operation.target ? String(operation.target.id) : undefined
})

/** Measured from the pointer, as the dragged row may be much taller than the label that follows it. */
const closestCenter: CollisionDetector = ({ dragOperation: { position }, droppable }) => {
  if (!droppable.shape) return null
  const distance = Math.abs(position.current.y - droppable.shape.center.y)
  return { id: droppable.id, value: 1 / distance, type: CollisionType.Collision, priority: CollisionPriority.Normal }
}
