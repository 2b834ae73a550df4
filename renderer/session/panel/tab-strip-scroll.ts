import { type Accessor, createEffect, on, onCleanup } from "solid-js"

const WHEEL_STEP = 50

/** Keeps the active tab in view when tabs or the width change, and lets the mouse wheel scroll the row. */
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

  // An observer reports each element once at the start. Tabs can also grow later, such as the one with the number of
  // changes.
  const observer = new ResizeObserver(revealActiveTab)
  createEffect(on(activeTab, () => [list, ...list.children].forEach((element) => observer.observe(element))))
  list.addEventListener("wheel", scrollSideways, { passive: false })
  onCleanup(() => {
    cancelAnimationFrame(frame)
    observer.disconnect()
    list.removeEventListener("wheel", scrollSideways)
  })
}
