import { claimFocus } from "#renderer/kit/late-focus.ts"

const findRegion = () => document.querySelector<HTMLElement>('[data-slot="panel-region"]')

/**
 * Moves the keyboard into the panel that the user has opened. Until its main field has loaded, and in a panel without
 * one, the panel itself has the focus: what is typed for it must not get into the message box.
 */
export function focusPanel() {
  const { activeElement } = document
  // A menu, and the dialog for naming a new document, keep the focus until they have faded out.
  if (activeElement?.closest('[role="dialog"], [role="menu"]'))
    return activeElement.addEventListener("focusout", () => setTimeout(focusPanel), { once: true })
  const region = findRegion()
  if (!region) return
  // Only while it has the focus: a click on a text in the panel would otherwise take the keys from its scroll area.
  region.tabIndex = -1
  region.focus({ preventScroll: true, focusVisible: false })
  // Added late, because an element inside may just have lost the focus to the region.
  region.addEventListener("focusout", () => region.removeAttribute("tabindex"), { once: true })
  focusMainField()
}

/** Focuses the field with the attribute `data-main-field` in the shown panel, unless the user does something else. */
export function focusMainField() {
  const region = findRegion()
  if (!region) return

  function focusField() {
    const { activeElement, body } = document
    const isFocusFree = activeElement === body || activeElement === region || activeElement?.role === "tab"
    const fields = [...region!.querySelectorAll<HTMLElement>("[data-main-field]")]
    // The browser would scroll a long text to its start.
    if (isFocusFree) fields.find((field) => field.checkVisibility())?.focus({ preventScroll: true })
  }
  focusField()

  // The field may appear late, or be replaced when its text has loaded. Half of a word in it would be worse than none.
  const mayFocus = claimFocus()
  const observer = new MutationObserver(() => (mayFocus() ? focusField() : observer.disconnect()))
  observer.observe(region, { subtree: true, childList: true, attributeFilter: ["hidden", "data-main-field"] })
}

/** Presses the close button of the selected tab if the keyboard is in the panel. Returns false if it is elsewhere. */
export function closeFocusedTab() {
  const region = findRegion()
  const tab = region?.querySelector('[data-component="workspace-tabs-bar"] [aria-selected="true"]')?.parentElement
  if (!tab || !region?.contains(document.activeElement)) return false
  tab.querySelector<HTMLElement>('[data-slot="tabs-trigger-close-button"] button')?.click()
  queueMicrotask(focusSelectedTab)
  return true
}

/** Moves the focus to the selected tab if the focused element is gone. */
function focusSelectedTab() {
  const { activeElement, body } = document
  if (activeElement !== body && activeElement?.checkVisibility()) return
  document.querySelector<HTMLElement>('[data-component="workspace-tabs-bar"] [aria-selected="true"]')?.focus()
}
