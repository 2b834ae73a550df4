/*
 * Finds a point at which a click reaches the element behind a ref, or tells why there is none. The
 * checks for a missing, disabled or file element come first, so these leave the scroll position
 * alone. Visibility and coordinates are determined only after the scroll, because the hit test
 * works on what is in the viewport.
 */
import type { Injected } from "#desktop/workbench/injected/contract.ts"
import { typeOf } from "#desktop/workbench/injected/research/control.ts"
import {
  elementAt,
  isElement,
  matches,
  originOf,
  rectsOf,
  shownText,
  tagOf,
  withAncestors
} from "#desktop/workbench/injected/research/dom.ts"
import { findRef } from "#desktop/workbench/injected/research/refs.ts"
import { isVisible } from "#desktop/workbench/injected/research/visible.ts"

const point: Injected<"research-point"> = (ref) => {
  const target = findRef(ref)?.node
  if (!target) return { fault: "gone" }
  if (matches(target, ":disabled, [aria-disabled=true]")) return { fault: "disabled" }
  if (typeOf(target) === "file") return { fault: "file" }

  target.scrollIntoView({ block: "center", inline: "center", behavior: "instant" })
  if (!isVisible(target)) return { fault: "hidden" }
  // A link over several lines has several rectangles, and other elements between them.
  const origin = originOf(target)
  // With an origin of 100, an x of 10 and a width of 40, the centre is at 130.
  const points = rectsOf(target)
    .filter(({ width, height }) => width > 0 && height > 0)
    .map(({ x, y, width, height }) => ({ x: origin.x + x + width / 2, y: origin.y + y + height / 2 }))
  const freePoint = points.find(({ x, y }) => receivesClick(elementAt(x, y), target))
  if (freePoint) return freePoint
  // Without a rectangle that has an area, `points[0]` is undefined and `by` stays empty.
  const coveringElement = points[0] && elementAt(points[0].x, points[0].y)
  return {
    fault: "covered",
    by: coveringElement ? `${tagOf(coveringElement)} ${shownText(coveringElement).slice(0, 60)}` : ""
  }
}
export default point

/** Whether a click on `found` reaches the target: it is the target itself, a part of it, or its label. */
function receivesClick(found: Element | null, target: Element) {
  if (!found) return false
  // The search goes outwards, so a hit on an icon inside a button counts for the button.
  return withAncestors(found).some(
    (outer) =>
      outer === target ||
      (isElement(outer) && tagOf(outer) === "label" && (outer as HTMLLabelElement).control === target)
  )
}
