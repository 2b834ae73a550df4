import { onCleanup } from "solid-js"
import type { ScrollPosition } from "#renderer/state/layout/session/scroll.ts"

const GESTURES = ["wheel", "pointerdown", "touchstart", "keydown"]

/**
 * Keeps the reader's place in a list whose files reach their full height only once they are drawn. So the place is
 * relative to a file, and is restored whenever the list grows, until the user scrolls.
 */
export function createScrollMemory(saved: ScrollPosition | undefined, save: (place: ScrollPosition) => void) {
  let viewport: HTMLElement | undefined
  let place = saved
  let isRestoring = place?.file !== undefined
  const stopRestoring = () => void (isRestoring = false)
  const topOf = (element: HTMLElement) => element.getBoundingClientRect().top

  function restore() {
    const section = isRestoring && viewport?.querySelector<HTMLElement>(`[data-path="${CSS.escape(place!.file!)}"]`)
    if (section) viewport!.scrollTop += topOf(section) + place!.y - topOf(viewport!)
  }

  return {
    /** Scrolls to the top of a file, also if the list is still too short for that. */
    scrollToFile(file: string) {
      place = { x: 0, y: 0, file }
      isRestoring = true
      save(place)
      restore()
    },
    attach(element: HTMLElement) {
      viewport = element
      const sizeObserver = new ResizeObserver(restore)
      sizeObserver.observe(element.firstElementChild!)
      const listeners = new AbortController()
      // Listens on the parent, which also contains the draggable scroll bar.
      for (const type of GESTURES)
        element.parentElement?.addEventListener(type, stopRestoring, {
          capture: true,
          passive: true,
          signal: listeners.signal
        })
      onCleanup(() => {
        sizeObserver.disconnect()
        listeners.abort()
      })
    },
    handleScroll() {
      if (isRestoring || !viewport) return
      const { left, top } = viewport.getBoundingClientRect()
      const section = document.elementFromPoint(left + 1, top + 1)?.closest<HTMLElement>("[data-path]")
      if (section) save({ x: 0, y: top - topOf(section), file: section.dataset["path"]! })
    }
  }
}
