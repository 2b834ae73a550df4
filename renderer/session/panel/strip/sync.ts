import { type Accessor, createEffect, on, onCleanup } from "solid-js"

const WHEEL_STEP = 50

/** Keeps the active tab in view when tabs come and go or the room shrinks, and lets a mouse wheel scroll the row. */
export function createFileTabListSync(list: HTMLElement, activeTab: Accessor<string>) {
  let frame = 0

  function revealActiveTab() {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(() => {
      const tab = list.querySelector('[aria-selected="true"]')?.parentElement
      const left = tab && nextTabListScrollLeft(list.scrollLeft, list.getBoundingClientRect(), tab.getBoundingClientRect())
      if (left != null) list.scrollTo({ left, behavior: "smooth" })
    })
  }

  function scrollSideways(event: WheelEvent) {
    if (Math.abs(event.deltaY) <= Math.abs(event.deltaX)) return
    event.preventDefault()
    list.scrollLeft += Math.sign(event.deltaY) * WHEEL_STEP
  }

  const observer = new ResizeObserver(revealActiveTab)
  observer.observe(list)
  createEffect(on(activeTab, revealActiveTab))
  list.addEventListener("wheel", scrollSideways, { passive: false })
  onCleanup(() => {
    cancelAnimationFrame(frame)
    observer.disconnect()
    list.removeEventListener("wheel", scrollSideways)
  })
}

/** Nothing when the tab can be seen whole. */
function nextTabListScrollLeft(scrollLeft: number, list: DOMRect, tab: DOMRect) {
  if (tab.left < list.left) return scrollLeft + tab.left - list.left
  return tab.right > list.right ? scrollLeft + tab.right - list.right : undefined
}
