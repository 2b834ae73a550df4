// Where the focus goes back to when a dialog closes.

const focusable = "a[href], button, [tabindex]"

/** Call it before the dialog takes the focus. The result focuses the opener again, if it is still to be had. */
export function rememberOpener(): () => void {
  const focused = document.activeElement
  const opener = focused instanceof HTMLElement ? dialogReturnFocus(focused) : undefined
  // In a text that gets the focus back the browser puts the caret at the start.
  const selection = opener?.isContentEditable ? getSelection() : undefined
  const selected = selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : undefined
  const href = opener?.matches("a[href]") ? opener.getAttribute("href") : undefined
  const tree = opener?.closest('[role="tree"]')
  const list = opener?.closest("nav")
  return () => {
    // The window's tabs have links to the same places.
    const links = list?.isConnected ? list.querySelectorAll<HTMLElement>("a[href]") : document.links
    // A list may have drawn its rows anew meanwhile, or lost the row that the dialog was about.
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

/** A menu's item or a select's option is gone when its dialog closes: the trigger of the outermost menu stands in for it. */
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
