import { createEffect, on, onCleanup } from "solid-js"
import { scrollSideways } from "#renderer/kit/scroll/sideways.ts"

/** Keeps the selected tab of a horizontally scrolling row in view, until the reactive owner is disposed. */
export function keepSelectedInView(list: HTMLElement, selected: () => string) {
  const selectedTab = () => list.querySelector('[aria-selected="true"], [aria-current="page"]')?.parentElement
  const reveal = () => selectedTab()?.scrollIntoView({ block: "nearest", inline: "nearest" })
  createEffect(
    on(selected, () => {
      const frame = requestAnimationFrame(() => {
        reveal()
        // The tab can still grow while its title and icon load.
        const tab = selectedTab()
        if (tab) observer.observe(tab)
      })
      onCleanup(() => cancelAnimationFrame(frame))
    })
  )
  const observer = new ResizeObserver(reveal)
  observer.observe(list)
  onCleanup(() => observer.disconnect())
  // Moving through the tabs by keyboard may have scrolled the row.
  list.addEventListener("focusout", ({ relatedTarget }) => list.contains(relatedTarget as Node | null) || reveal())
  list.addEventListener("wheel", scrollSideways, { passive: true })
}
