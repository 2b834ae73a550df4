// Makes controls that appear on hover safe and reachable for a finger, which doesn't hover.

/**
 * Marks the page with `data-touch` while there is a touch screen, also beside a mouse. Styles that hide a control until
 * its row is hovered always show it there.
 */
export function watchTouchScreen() {
  const query = matchMedia("(any-pointer: coarse)")
  const update = () => document.documentElement.toggleAttribute("data-touch", query.matches)
  query.addEventListener("change", update)
  update()
}

/**
 * A tap makes what is under the finger hovered before it is clicked, so a control that the hover has just shown would get
 * the click. It goes to what was there when the finger came down.
 */
export function keepTapsOnTarget() {
  let touched: Element | undefined
  const rememberTouched = ({ pointerType, target }: PointerEvent) => {
    touched = pointerType === "touch" && target instanceof Element ? target : undefined
  }
  function redirectClick(event: PointerEvent) {
    const intended = touched
    // A label's click is followed by one of its field.
    touched = undefined
    const isTap = event.pointerType === "touch" && event.target instanceof Node
    if (!isTap || !intended?.isConnected || event.target.contains(intended)) return
    event.preventDefault()
    event.stopImmediatePropagation()
    intended.dispatchEvent(new PointerEvent("click", event))
  }
  addEventListener("pointerdown", rememberTouched, true)
  addEventListener("click", redirectClick, true)
}
