import { onCleanup } from "solid-js"
import type { ScrollPosition } from "#renderer/state/layout/session/scroll.ts"

const GESTURES = ["wheel", "pointerdown", "touchstart", "keydown"]

/**
 * Keeps the reader's place in a list whose files have their full height only once they are drawn: so it is a place in a
 * file, and is gone to again as the list grows, until she moves.
 */
export function createScrollMemory(saved: ScrollPosition | undefined, save: (place: ScrollPosition) => void) {
  let viewport: HTMLElement | undefined
  let isRestoring = saved?.file !== undefined
  const stopRestoring = () => void (isRestoring = false)
  const sections = () => [...(viewport?.querySelectorAll<HTMLElement>("[data-path]") ?? [])]
  const above = (section: HTMLElement) => viewport!.getBoundingClientRect().top - section.getBoundingClientRect().top

  function restore() {
    const section = isRestoring && sections().find(({ dataset }) => dataset["path"] === saved?.file)
    if (section) viewport!.scrollTop += saved!.y - above(section)
  }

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
      const top = isRestoring ? undefined : sections().find((section) => above(section) < section.offsetHeight)
      if (top) save({ x: 0, y: above(top), file: top.dataset["path"]! })
    }
  }
}
