/** The nearest ancestor that scrolls vertically. */
export function scrollParent(element: Element) {
  for (let parent = element.parentElement; parent && parent !== document.body; parent = parent.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(parent).overflowY)) return parent
  }
}
