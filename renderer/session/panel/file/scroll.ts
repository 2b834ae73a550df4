// Remembers the reader's position in a file, as the line in the middle of the view. A scroll offset would not do: lines
// wrap differently at another width, and rows that aren't rendered have an estimated height.

import { createSignal, onCleanup } from "solid-js"
import type { LinePlace } from "#renderer/content/file/props.ts"
import type { ScrollPosition } from "#renderer/state/layout/session/scroll.ts"

/** After a long jump, rows are rendered some frames later. */
const SETTLE_MS = 150

export function createScrollSync(saved: ScrollPosition | undefined, save: (position: ScrollPosition) => void) {
  const [savedLine, setSavedLine] = createSignal<LinePlace | undefined>(
    saved?.line && saved.y > 0 ? { lineNumber: saved.line } : undefined
  )
  let viewport: HTMLElement | undefined
  let [frame, timer] = [0, 0]
  onCleanup(() => {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
  })

  function savePosition() {
    frame = 0
    if (!viewport) return
    const line = middleLine(viewport)
    save({ x: viewport.scrollLeft, y: viewport.scrollTop, ...(line && { line }) })
  }

  return {
    /** The line that the viewer should scroll to. Undefined after the user has scrolled. */
    savedLine,
    setViewport: (element: HTMLElement) => void (viewport = element),
    /** Restores the offset of an image, which has no lines. */
    restoreOffset: () => saved && !saved.line && viewport?.scrollTo(saved.x, saved.y),
    handleScroll() {
      setSavedLine(undefined)
      frame ||= requestAnimationFrame(savePosition)
      clearTimeout(timer)
      timer = window.setTimeout(savePosition, SETTLE_MS)
    }
  }
}

function middleLine(viewport: HTMLElement) {
  const { top, height } = viewport.getBoundingClientRect()
  const rows = viewport.querySelector("diffs-container")?.shadowRoot?.querySelectorAll<HTMLElement>("[data-line]") ?? []
  const row = [...rows].find((row) => row.getBoundingClientRect().bottom > top + height / 2)
  return row && Number(row.dataset["line"])
}
