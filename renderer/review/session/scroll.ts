import { onCleanup } from "solid-js"
import type { ScrollPosition } from "#renderer/state/layout/session/scroll.ts"

const GESTURES = ["wheel", "pointerdown", "touchstart", "keydown"]

/** The list grows while its changes are drawn, so the saved place is gone to again until the reader moves. */
export function createScrollMemory(saved: ScrollPosition | undefined, save: (place: ScrollPosition) => void) {
  let viewport: HTMLElement | undefined
  let isRestoring = Boolean(saved?.y)
  const stopRestoring = () => void (isRestoring = false)
  const restore = () => isRestoring && viewport?.scrollTo(saved!.x, saved!.y)

  return {
    stopRestoring,
    attach(element: HTMLElement) {
      viewport = element
      const growth = new ResizeObserver(restore)
      growth.observe(element.firstElementChild!)
      const listeners = new AbortController()
      // Around the view stands the bar, which can be dragged too.
      for (const type of GESTURES)
        element.parentElement?.addEventListener(type, stopRestoring, {
          capture: true,
          passive: true,
          signal: listeners.signal
        })
      onCleanup(() => {
        growth.disconnect()
        listeners.abort()
      })
    },
    handleScroll() {
      // What the browser does to hold a growing list in place is no choice of the reader's.
      if (!isRestoring && viewport) save({ x: viewport.scrollLeft, y: viewport.scrollTop })
    }
  }
}
