// Settings that all lists with draggable entries share.

import { AutoScroller, Cursor, Feedback, PointerActivationConstraints, PointerSensor } from "@dnd-kit/dom"
import { useDragDropManager } from "@dnd-kit/solid"
import { onCleanup } from "solid-js"

/** Presses on elements that match the selector `undraggable` start no drag. */
export const pointerSensor = (undraggable: string) =>
  PointerSensor.configure({
    // A finger that moves at once is scrolling.
    activationConstraints: ({ pointerType }) => [
      pointerType === "touch"
        ? new PointerActivationConstraints.Delay({ value: 250, tolerance: 5 })
        : new PointerActivationConstraints.Distance({ value: 4 })
    ],
    preventActivation: ({ target }) => target instanceof Element && target.closest(undraggable) !== null
  })

/**
 * Omits the library's accessibility plugin, which would turn links into buttons and speak English. `threshold` is the
 * part of the list, at each end, in which dragging scrolls it.
 */
export const dragPlugins = (threshold: { x: number; y: number }) => [
  AutoScroller.configure({ acceleration: 8, threshold }),
  Cursor,
  Feedback
]

/** Cancels a drag in the capture phase. The library gets Escape too late, after it has stopped a running answer. */
export function CancelOnEscape() {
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
