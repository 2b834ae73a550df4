/**
 * Moves the keyboard into the panel that the user has opened. Its main field is marked with `data-main-field`, and gets
 * the focus as soon as it is there. Until then, or without such a field, the panel itself has the focus: what is typed
 * for it must not get into the message box.
 */
export function focusPanel() {
  const { activeElement } = document
  // A menu, and the dialog for naming a new document, keep the focus until they have faded out.
  if (activeElement?.closest('[role="dialog"], [role="menu"]'))
    return activeElement.addEventListener("focusout", () => setTimeout(focusPanel), { once: true })
  const region = document.querySelector<HTMLElement>('[data-slot="panel-region"]')
  if (!region) return

  // Only while it has the focus: a click on a text in the panel would otherwise take the keys from its scroll area.
  region.tabIndex = -1
  region.addEventListener("focusout", () => region.removeAttribute("tabindex"), { once: true })
  region.focus({ preventScroll: true, focusVisible: false })
  const focusMainField = () => isFocusFree(region) && findMainField(region)?.focus()
  focusMainField()

  // A field may appear late, or be replaced when its text has loaded. Half of a word in it would be worse than none.
  const observer = new MutationObserver(focusMainField)
  observer.observe(region, { subtree: true, childList: true, attributeFilter: ["hidden"] })
  const stop = () => observer.disconnect()
  for (const input of ["keydown", "pointerdown"]) addEventListener(input, stop, { capture: true, once: true })
}

const isFocusFree = (region: HTMLElement) =>
  [region, document.body].some((element) => element === document.activeElement)

const findMainField = (region: HTMLElement) =>
  [...region.querySelectorAll<HTMLElement>("[data-main-field]")].find((field) => field.checkVisibility())

/** Presses the close button of the selected tab if the keyboard is in the panel. Returns false if it is elsewhere. */
export function closeFocusedTab() {
  const bar = document.querySelector('[data-component="workspace-tabs-bar"]')
  const tab = bar?.querySelector('[aria-selected="true"]')?.parentElement
  if (!tab || !bar?.parentElement?.contains(document.activeElement)) return false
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
