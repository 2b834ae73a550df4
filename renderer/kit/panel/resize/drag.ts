// A pointer drag that ends exactly once, whatever ends it.

import { createSignal, onCleanup } from "solid-js"
import "./resize.css"

export type Direction = "horizontal" | "vertical"
export type Press = PointerEvent & { currentTarget: HTMLElement }

interface Drag {
  direction: Direction | "free"
  /** The way from the press, in pixels; `distance` is the part in the drag's direction. */
  onMove: (travel: { x: number; y: number; distance: number }) => void
  onEnd?: () => void
}

export function createDrag() {
  const [dragging, setDragging] = createSignal(false)
  let finish: (() => void) | undefined
  const end = () => finish?.()
  onCleanup(end)

  function start(press: Press, drag: Drag) {
    const handle = press.currentTarget
    // The handle may be in another window than this script.
    const view = handle.ownerDocument.defaultView
    if (finish || !view || press.button !== 0 || !press.isPrimary) return
    press.preventDefault()
    handle.setPointerCapture(press.pointerId)

    const listeners = new AbortController()
    const capture = { capture: true, signal: listeners.signal }
    const release = (event: PointerEvent) => event.pointerId === press.pointerId && end()
    const move = (event: PointerEvent) => {
      if (event.pointerId !== press.pointerId) return
      // The button was released outside the window, or the capture was lost.
      if (!(event.buttons & 1) || !handle.hasPointerCapture(press.pointerId)) return end()
      event.preventDefault()
      const x = event.clientX - press.clientX
      const y = event.clientY - press.clientY
      drag.onMove({ x, y, distance: drag.direction === "vertical" ? y : x })
    }
    view.addEventListener("pointermove", move, capture)
    view.addEventListener("pointerup", release, capture)
    view.addEventListener("pointercancel", release, capture)
    view.addEventListener("blur", end, listeners)
    handle.addEventListener("lostpointercapture", release, listeners)

    // Keeps the cursor's shape, and prevents embedded pages from receiving the pointer events.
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

/** Returns −1 for a horizontal direction in a right-to-left layout. */
export const readingSign = (element: Element, direction: Direction) =>
  direction === "horizontal" && getComputedStyle(element).direction === "rtl" ? -1 : 1
