import { createEffect, on, onCleanup } from "solid-js"

/** For a row of tabs that scrolls sideways. Lasts as long as the reactive owner. */
export function keepSelectedInView(list: HTMLElement, selected: () => string) {
  const selectedTab = () => list.querySelector('[aria-selected="true"]')?.parentElement
  const reveal = () => selectedTab()?.scrollIntoView({ block: "nearest", inline: "nearest" })
  createEffect(
    on(selected, () => {
      const frame = requestAnimationFrame(() => {
        reveal()
        // Its title and icon may still be loading.
        const tab = selectedTab()
        if (tab) observer.observe(tab)
      })
      onCleanup(() => cancelAnimationFrame(frame))
    })
  )
  const observer = new ResizeObserver(reveal)
  observer.observe(list)
  onCleanup(() => observer.disconnect())
  // The keyboard's way through the row has scrolled it.
  list.addEventListener("focusout", ({ relatedTarget }) => list.contains(relatedTarget as Node | null) || reveal())
  // Most mice have no wheel that goes sideways.
  list.addEventListener("wheel", ({ deltaY }) => list.scrollBy({ left: deltaY }), { passive: true })
}
