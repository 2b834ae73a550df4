import { onCleanup } from "solid-js"
import { ownScrollKey } from "#renderer/kit/scroll/keys.ts"
import { scrollsList } from "#renderer/timeline/scroll/position.ts"
import type { TimelineScroll } from "#renderer/timeline/scroll/timeline-scroll-controller.ts"

const collapsedSelector = '[aria-expanded="false"]:not([aria-haspopup])'
/** A click anywhere on the line of a tool card opens its details, except on links and buttons. */
const expandingSelector = `${collapsedSelector}, [data-slot="tool-trigger"]:has(> ${collapsedSelector})`

/** Reports wheel, touch, keyboard and clicks in the list to the scroll controller. */
export function listenToGestures(root: HTMLElement, rows: HTMLElement, scroll: TimelineScroll) {
  const listeners = new AbortController()
  onCleanup(() => listeners.abort())
  const passive = { passive: true, signal: listeners.signal }
  const capturing = { capture: true, signal: listeners.signal }
  const markMovement = (event: Event, delta: number) =>
    scrollsList(root, event.target, delta) && scroll.markScrollGesture()
  let touchY: number | undefined

  function handleTouchMove(event: TouchEvent) {
    const before = touchY
    touchY = event.touches[0]?.clientY
    if (before !== undefined && touchY !== undefined) markMovement(event, before - touchY)
  }

  function handleKey(event: KeyboardEvent) {
    const key = ownScrollKey(root, event)
    if (key) scroll.markScrollGesture()
    if (key !== "end" || event.defaultPrevented) return
    // The browser's smooth scroll would go to an estimated end.
    event.preventDefault()
    scroll.resumeScroll()
  }

  function handleClick({ target }: Event) {
    if (!(target instanceof Element)) return
    const line = target.closest(`a, button, ${expandingSelector}`)
    if (line?.matches(expandingSelector)) scroll.autoScroll.pauseForUnfolding(line)
  }

  root.addEventListener("wheel", (event) => markMovement(event, event.deltaY), passive)
  root.addEventListener("touchstart", () => (touchY = undefined), passive)
  root.addEventListener("touchmove", handleTouchMove, passive)
  root.addEventListener("keydown", handleKey, listeners)
  rows.addEventListener("click", handleClick, capturing)
  rows.addEventListener("click", scroll.autoScroll.handleInteraction, passive)
}
