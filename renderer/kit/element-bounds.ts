// Where an element lies on the page, for what the desktop lays over it.

import type { PageBounds } from "#common/bridge/occlusion.ts"

/** A wider window, or another zoom, can move a region without changing its size. */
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
