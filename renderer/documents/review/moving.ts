/** An element that moves between places. A move resets its scroll position and drops the focus; both are put back. */
export function createMovingElement(element: HTMLElement) {
  let wanted = 0
  /** How far the present place let it scroll. */
  let reached = 0
  let isMoving = false
  let wantsFocus = true

  element.addEventListener("scroll", () => {
    if (!isMoving && element.scrollTop !== reached) wanted = reached = element.scrollTop
  })

  function moveTo(place: Element) {
    isMoving = true
    place.append(element)
    // The place has its size only once it is laid out.
    requestAnimationFrame(() => {
      if (element.parentElement !== place) return
      element.scrollTop = wanted
      reached = element.scrollTop
      isMoving = false
      if (wantsFocus) (element.querySelector("textarea") ?? element).focus({ preventScroll: true })
      wantsFocus = false
    })
  }

  return {
    moveTo,
    /** For a move that the user asks for. Any other leaves the focus where it is. */
    focusNext: () => void (wantsFocus = true)
  }
}
