// Finds the element that gets the focus back when a dialog closes.

const focusable = "a[href], button, [tabindex]"

/** Functions that focus an opener again, by the element that has taken its focus for a dialog that is still loading. */
const returnFocusByElement = new WeakMap<Element, () => void>()
export const keepOpener = (element: Element, returnFocus: () => void) =>
  void returnFocusByElement.set(element, returnFocus)

/** Call this before the dialog takes the focus. Returns a function that focuses the opener again, if it exists. */
export function rememberOpener(): () => void {
  const focused = document.activeElement
  const earlier = focused && returnFocusByElement.get(focused)
  if (earlier) return earlier
  const opener = focused instanceof HTMLElement ? dialogReturnFocus(focused) : undefined
  // When an editable text gets the focus back, the browser moves the caret to its start.
  const selection = opener?.isContentEditable ? getSelection() : undefined
  const selected = selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : undefined
  const href = opener?.matches("a[href]") ? opener.getAttribute("href") : undefined
  const tree = opener?.closest('[role="tree"]')
  const list = opener?.closest("nav")
  return () => {
    // The same list comes first, because the window's tabs link to the same places.
    const links = list?.isConnected ? list.querySelectorAll<HTMLElement>("a[href]") : document.links
    // The list may have been rendered again meanwhile, or have lost the row that the dialog was about.
    const target = opener?.isConnected
      ? opener
      : ([...links].find((link) => link.getAttribute("href") === href) ??
        tree?.querySelector<HTMLElement>('[role="treeitem"][tabindex="0"]'))
    if (!target || target.closest("[inert]")) return
    target.focus({ preventScroll: true })
    if (!selected || !target.contains(selected.commonAncestorContainer)) return
    selection?.removeAllRanges()
    selection?.addRange(selected)
  }
}

/** A focused menu item is gone when the dialog closes, so this returns the trigger of the outermost menu. */
function dialogReturnFocus(focused: HTMLElement): HTMLElement {
  const visited = new Set<Element>()
  let menu = focused.closest('[role="menu"], [role="listbox"]')
  while (menu && !visited.has(menu)) {
    visited.add(menu)
    const trigger = menuTrigger(menu)
    if (!trigger) break
    menu = trigger.closest('[role="menu"]')
    if (!menu) return trigger.matches(focusable) ? trigger : (trigger.querySelector<HTMLElement>(focusable) ?? focused)
  }
  return focused
}

export const menuTrigger = (menu: Element) =>
  document.getElementById(menu.getAttribute("aria-labelledby") ?? "") ??
  (menu.id ? document.querySelector<HTMLElement>(`[aria-controls="${CSS.escape(menu.id)}"]`) : null)
