// What all lists with draggable entries have in common.

import { AutoScroller, Cursor, Feedback, PointerActivationConstraints, PointerSensor } from "@dnd-kit/dom"
import { useDragDropManager } from "@dnd-kit/solid"
import { onCleanup } from "solid-js"

/** A press on what `untouchable` selects drags nothing. */
export const pointerSensor = (untouchable: string) =>
  PointerSensor.configure({
    // A finger that moves at once means to scroll.
    activationConstraints: ({ pointerType }) => [
      pointerType === "touch"
        ? new PointerActivationConstraints.Delay({ value: 250, tolerance: 5 })
        : new PointerActivationConstraints.Distance({ value: 4 })
    ],
    preventActivation: ({ target }) => target instanceof Element && target.closest(untouchable) !== null
  })

/**
 * Without the library's accessibility plugin, which would turn each link into a button and speak English. `threshold` is
 * the part of the list at whose ends it scrolls.
 */
export const dragPlugins = (threshold: { x: number; y: number }) => [
  AutoScroller.configure({ acceleration: 8, threshold }),
  Cursor,
  Feedback
]

/** The library hears Escape only after the focused editor, where it would also stop a running answer. */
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
