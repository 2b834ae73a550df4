import { observeElementOffset, type Virtualizer } from "@tanstack/solid-virtual"

/**
 * Also reports the lost offset of an element that was removed and inserted again, for which browsers send no scroll
 * event.
 */
export function observeElementOffsetReconnectAware(
  virtualizer: Virtualizer<HTMLElement, HTMLElement>,
  report: (offset: number, isScrolling: boolean) => void
) {
  const element = virtualizer.scrollElement
  if (!element) return undefined
  let isActive = true
  let frame = 0
  const detach = observeElementOffset(virtualizer, (offset, isScrolling) => isActive && report(offset, isScrolling))

  /** Repeats the check until after the library's own observer has reported the old offset with a delay. */
  const check = (deadline: number, framesAfter: number) => {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame((now) => {
      const knownOffset = virtualizer.scrollOffset ?? Infinity
      if (element.isConnected && Math.abs(element.scrollTop - knownOffset) > 1) report(element.scrollTop, false)
      const framesLeft = now < deadline ? framesAfter : framesAfter - 1
      if (framesLeft > 0) check(deadline, framesLeft)
    })
  }

  const moveObserver = new MutationObserver((records) => {
    const isReinserted = records.some(({ addedNodes }) => [...addedNodes].some((node) => node.contains(element)))
    if (isReinserted) check(performance.now() + virtualizer.options.isScrollingResetDelay, 2)
  })
  // Observes only the direct children of each ancestor. A subtree observer would run for every streamed word.
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    moveObserver.observe(parent, { childList: true })
  }

  return () => {
    isActive = false
    moveObserver.disconnect()
    cancelAnimationFrame(frame)
    detach?.()
  }
}
