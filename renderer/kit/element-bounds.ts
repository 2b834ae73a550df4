// Bounds of elements on the page, for the native views that the desktop places over them.

import type { PageBounds } from "#common/bridge/occlusion.ts"

/** Also listens to window resizes, because they and zooming can move an element without changing its size. */
export function followBounds(element: HTMLElement, onChange: (bounds: PageBounds) => void) {
  const reportBounds = () => onChange(boundsOf(element))
  const observer = new ResizeObserver(reportBounds)
  observer.observe(element)
  addEventListener("resize", reportBounds)
  return () => {
    observer.disconnect()
    removeEventListener("resize", reportBounds)
  }
}

export function boundsOf(element: Element): PageBounds {
  const { x, y, width, height } = element.getBoundingClientRect()
  return { x, y, width, height }
}
