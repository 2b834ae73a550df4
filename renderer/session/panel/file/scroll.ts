import { onCleanup } from "solid-js"
import type { ScrollPosition } from "#renderer/state/layout/session/scroll.ts"

/** Keeps the reader's place in a file. Long lines wrap, so the viewport is all that scrolls. */
export function createScrollSync(store: {
  read: () => ScrollPosition | undefined
  write: (to: ScrollPosition) => void
}) {
  let viewport: HTMLElement | undefined
  let frame = 0
  // Until the lines are there, the viewport's position says nothing about hers.
  let isRestored = false
  onCleanup(() => cancelAnimationFrame(frame))

  return {
    setViewport: (element: HTMLElement) => void (viewport = element),
    /** Once: when the file changes later, the viewport stays where it is. */
    restore() {
      const saved = store.read()
      if (!isRestored && saved) viewport?.scrollTo(saved.x, saved.y)
      isRestored = true
    },
    skipRestore: () => void (isRestored = true),
    handleScroll() {
      frame ||= requestAnimationFrame(() => {
        frame = 0
        if (viewport && isRestored) store.write({ x: viewport.scrollLeft, y: viewport.scrollTop })
      })
    }
  }
}
