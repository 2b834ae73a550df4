// Whether an element can be seen. Everything around it counts, so a walk from above asks for each element only once.

import {
  attribute,
  boxOf,
  isElement,
  originOf,
  rectsOf,
  withAncestors
} from "#desktop/workbench/injected/research/dom.ts"

const LEAST_OPACITY = 0.05
/** What was scrolled away further than this is left out, so that the agent reads on from where the page stands. */
const SCREENS_ABOVE = 2

/** Hides it with all that it holds. */
export const isHidden = (element: Element, style = getComputedStyle(element)) =>
  style.display === "none" ||
  style.visibility !== "visible" ||
  Number(style.opacity) <= LEAST_OPACITY ||
  isMarkedHidden(element)

export const isMarkedHidden = (element: Element) =>
  attribute(element, "hidden") !== null ||
  attribute(element, "inert") !== null ||
  attribute(element, "aria-hidden") === "true"

export const isFarAbove = (element: Element) =>
  originOf(element).y + boxOf(element).bottom < -SCREENS_ABOVE * innerHeight

export const isVisible = (element: Element) =>
  rectsOf(element).length > 0 &&
  !isFarAbove(element) &&
  !withAncestors(element).some((outer) => isElement(outer) && isHidden(outer))
