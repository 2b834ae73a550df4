// A pointer drag that ends exactly once, however it ends.

import { createSignal, onCleanup } from "solid-js"
import "./resize.css"

export type Direction = "horizontal" | "vertical"
export type Press = PointerEvent & { currentTarget: HTMLElement }

interface Drag {
  direction: Direction | "free"
  /** Pixels from the press; `along` is the one of the two that lies in the direction. */
  onMove: (travel: { x: number; y: number; along: number }) => void
  onEnd?: () => void
}

export function createDrag() {
  const [dragging, setDragging] = createSignal(false)
  let finish: (() => void) | undefined
  const end = () => finish?.()
  onCleanup(end)

  function start(press: Press, drag: Drag) {
    const handle = press.currentTarget
    // The handle may stand in another window than this script.
    const view = handle.ownerDocument.defaultView
    if (finish || !view || press.button !== 0 || !press.isPrimary) return
    press.preventDefault()
    handle.setPointerCapture(press.pointerId)

    const listeners = new AbortController()
    const capture = { capture: true, signal: listeners.signal }
    const release = (event: PointerEvent) => event.pointerId === press.pointerId && end()
    const move = (event: PointerEvent) => {
      if (event.pointerId !== press.pointerId) return
      // The button was let go where we could not hear it.
      if (!(event.buttons & 1) || !handle.hasPointerCapture(press.pointerId)) return end()
      event.preventDefault()
      const [x, y] = [event.clientX - press.clientX, event.clientY - press.clientY]
      drag.onMove({ x, y, along: drag.direction === "vertical" ? y : x })
    }
    view.addEventListener("pointermove", move, capture)
    view.addEventListener("pointerup", release, capture)
    view.addEventListener("pointercancel", release, capture)
    view.addEventListener("blur", end, listeners)
    handle.addEventListener("lostpointercapture", release, listeners)

    // Keeps the cursor's shape, and keeps embedded pages from taking the pointer.
    const shield = handle.ownerDocument.body.appendChild(handle.ownerDocument.createElement("div"))
    Object.assign(shield.dataset, { component: "resize-shield", direction: drag.direction })

    finish = () => {
      finish = undefined
      listeners.abort()
      shield.remove()
      if (handle.hasPointerCapture(press.pointerId)) handle.releasePointerCapture(press.pointerId)
      setDragging(false)
      drag.onEnd?.()
    }
    setDragging(true)
  }

  return { dragging, start, end }
}

/** −1 for the arrow towards the left or the top, 1 for its opposite. */
export const arrowSign = (key: string, direction: Direction) =>
  direction === "vertical" ? { ArrowUp: -1, ArrowDown: 1 }[key] : { ArrowLeft: -1, ArrowRight: 1 }[key]

/** −1 where a horizontal layout runs from right to left. */
export const readingSign = (element: Element, direction: Direction) =>
  direction === "horizontal" && getComputedStyle(element).direction === "rtl" ? -1 : 1
