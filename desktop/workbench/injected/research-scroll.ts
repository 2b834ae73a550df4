/*
 * Scrolls by 80% of a container's visible size and reports how far down or across the visible part
 * now ends. The start is the element behind the ref or, without one, the middle of the viewport.
 * The document's scrolling element is the last to be tried.
 */
import type { Injected } from "#desktop/workbench/injected/contract.ts"
import { elementAt, isElement, withAncestors } from "#desktop/workbench/injected/research/dom.ts"
import { findRef } from "#desktop/workbench/injected/research/refs.ts"

const SCROLL_SHARE = 0.8
const STEPS = { up: [0, -1], down: [0, 1], left: [-1, 0], right: [1, 0] } as const

const scroll: Injected<"research-scroll"> = (direction, ref) => {
  const [x, y] = STEPS[direction]
  const from = ref === undefined ? elementAt(innerWidth / 2, innerHeight / 2) : findRef(ref)?.node
  if (ref !== undefined && !from) return { fault: "gone" }

  // On many sites, only a part of the page can be scrolled. So the elements from the middle outwards are tried.
  const containers = from ? withAncestors(from).filter(isElement) : []
  for (const part of [...containers, document.scrollingElement ?? document.documentElement]) {
    const { scrollLeft, scrollTop } = part
    part.scrollBy({
      left: x * part.clientWidth * SCROLL_SHARE,
      top: y * part.clientHeight * SCROLL_SHARE,
      behavior: "instant"
    })
    // An unchanged position means that this element can't scroll further in this direction, so the
    // next one gets its turn.
    if (part.scrollLeft === scrollLeft && part.scrollTop === scrollTop) continue
    // `y` is 0 for left and right. Vertically, 800 scrolled plus 1000 visible of 3600 gives 50
    // percent.
    const [position, total] = y
      ? [part.scrollTop + part.clientHeight, part.scrollHeight]
      : [part.scrollLeft + part.clientWidth, part.scrollWidth]
    return { moved: true, percent: Math.min(Math.round((position / total) * 100), 100) }
  }
  return { moved: false }
}
export default scroll
