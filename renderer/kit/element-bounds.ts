// Bounds of elements on the page, for the native views that the desktop places over them.

import type { PageBounds } from "#common/bridge/occlusion.ts"

/** Also listens to window resizes, because they and zooming can move an element without changing its size. */
export function followBounds(element: HTMLElement, tell: (bounds: PageBounds) => void) {
  const follow = () => tell(boundsOf(element))
  const observer = new ResizeObserver(follow)
  observer.observe(element)
  addEventListener("resize", follow)
  return () => {
    observer.disconnect()
    removeEventListener("resize", follow)
  }
}

export function boundsOf(element: Element): PageBounds {
  const { x, y, width, height } = element.getBoundingClientRect()
  return { x, y, width, height }
}
