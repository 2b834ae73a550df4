import { type Accessor, createEffect, on, onCleanup } from "solid-js"

const WHEEL_STEP = 50

/** Keeps the active tab in view when tabs come and go or the room shrinks, and lets a mouse wheel scroll the row. */
export function createFileTabListSync(list: HTMLElement, activeTab: Accessor<string>) {
  let frame = 0

  function revealActiveTab() {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(() =>
      list
        .querySelector('[aria-selected="true"]')
        ?.parentElement?.scrollIntoView({ block: "nearest", inline: "nearest", behavior: "smooth" })
    )
  }

  function scrollSideways(event: WheelEvent) {
    if (Math.abs(event.deltaY) <= Math.abs(event.deltaX)) return
    event.preventDefault()
    list.scrollLeft += Math.sign(event.deltaY) * WHEEL_STEP
  }

  // Each look at a size begins with a report. Tabs grow later too: the first one, when the changes have been counted.
  const observer = new ResizeObserver(revealActiveTab)
  createEffect(on(activeTab, () => [list, ...list.children].forEach((element) => observer.observe(element))))
  list.addEventListener("wheel", scrollSideways, { passive: false })
  onCleanup(() => {
    cancelAnimationFrame(frame)
    observer.disconnect()
    list.removeEventListener("wheel", scrollSideways)
  })
}
