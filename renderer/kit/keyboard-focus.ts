// Restores the keyboard focus. A control that is disabled or removed by its own action loses the focus. Unless other
// code moves the focus, it returns to the control or to its replacement.

const CONTROL =
  ":is(a[href], button, input, textarea, select, [tabindex], [contenteditable]:not([contenteditable=false]))" +
  ":not(:disabled, [tabindex^='-'])"
/** When a whole page is replaced, the next one decides where the focus goes. */
const PAGE = 'main, [role="tabpanel"]'
/** Leaves other code time to focus a better place. */
const FOCUS_DELAY_MS = 150

export function keepKeyboardFocus(root: HTMLElement) {
  let usesKeyboard = false
  let timer: number | undefined
  let lastFocused: { control: HTMLElement; places: Place[]; wasDisabled: boolean } | undefined
  addEventListener("keydown", () => (usesKeyboard = true), true)
  addEventListener("pointerdown", () => (usesKeyboard = false), true)
  document.addEventListener("focusin", () => clearTimeout(timer))
  document.addEventListener("focusout", ({ target, relatedTarget }) => {
    clearTimeout(timer)
    if (!(target instanceof HTMLElement)) return
    // Menus and dialogs are outside the root. The control that opened one may be hidden without the focus.
    const isInPage = root.contains(target)
    const isBusy = target.matches(":disabled")
    // A control that is about to be removed is still in the page here.
    if (isInPage) lastFocused = { control: target, places: placesOf(target), wasDisabled: isBusy }
    if (!usesKeyboard || relatedTarget || !lastFocused) return
    const { control, places, wasDisabled } = lastFocused
    const recover = () => {
      if (document.activeElement !== document.body || !root.isConnected) return
      if ([target, control].some((element) => element.matches(":disabled") && element.checkVisibility()))
        timer = setTimeout(recover, FOCUS_DELAY_MS)
      else if (!isInPage && isUsable(target)) {
        if (isBusy) target.focus()
      } else {
        if (!isUsable(control)) findNearestControl(places)?.focus()
        if ((wasDisabled || !isInPage) && isUsable(control)) control.focus()
      }
    }
    timer = setTimeout(recover, FOCUS_DELAY_MS)
  })
}

export interface Place {
  parent: Element
  previousSibling: Element | null
}

/** Returns the element's position in each of its ancestors, innermost first. */
export function placesOf(control: Element) {
  const places: Place[] = []
  for (let element = control, parent; (parent = element.parentElement) && !parent.matches(PAGE); element = parent)
    places.push({ parent, previousSibling: element.previousElementSibling })
  return places
}

export function findNearestControl(places: readonly Place[]) {
  for (const { parent, previousSibling } of places) {
    if (!parent.checkVisibility()) continue
    const now =
      previousSibling?.parentElement === parent ? previousSibling.nextElementSibling : parent.firstElementChild
    for (const element of [now, now?.nextElementSibling, previousSibling]) {
      const control = element && [element, ...element.querySelectorAll(CONTROL)].find(isUsable)
      if (control) return control
    }
  }
  return undefined
}

/** Returns the elements that Tab reaches, in the order of the page. */
export const findControls = (root: ParentNode) => [...root.querySelectorAll(CONTROL)].filter(isUsable)

const isUsable = (element: Element): element is HTMLElement =>
  element.matches(CONTROL) &&
  element.checkVisibility({ visibilityProperty: true }) &&
  !element.closest('[inert], [aria-hidden="true"]')
