// Checks whether an element is visible. `isHidden` checks only the element itself, which is enough when its ancestors
// were checked before.

import {
  attribute,
  boxOf,
  isElement,
  originOf,
  rectsOf,
  withAncestors
} from "#desktop/workbench/injected/research/dom.ts"

const MIN_OPACITY = 0.05
/** Content that is further above the viewport is skipped, so that the agent reads from the current position. */
const SCREENS_ABOVE = 2

/** Whether the element hides itself and its content. */
export const isHidden = (element: Element, style = getComputedStyle(element)) =>
  style.display === "none" ||
  style.visibility !== "visible" ||
  Number(style.opacity) <= MIN_OPACITY ||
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
