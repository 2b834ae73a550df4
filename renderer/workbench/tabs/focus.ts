/** Moves the focus to the selected tab. Call this after another tab was shown, because the focused element is gone. */
export function focusSelectedTab() {
  const { activeElement, body } = document
  // A menu, and the dialog for naming a new document, keep the focus until they have faded out.
  if (activeElement?.closest('[role="dialog"], [role="menu"]'))
    return activeElement.addEventListener("focusout", () => setTimeout(focusSelectedTab), { once: true })
  if (activeElement !== body && activeElement?.checkVisibility()) return
  document.querySelector<HTMLElement>('[data-component="workspace-tabs-bar"] [aria-selected="true"]')?.focus()
}

/** Presses the close button of the selected tab if the keyboard is in the panel. Returns false if it is elsewhere. */
export function closeFocusedTab() {
  const bar = document.querySelector('[data-component="workspace-tabs-bar"]')
  const tab = bar?.querySelector('[aria-selected="true"]')?.parentElement
  if (!tab || !bar?.parentElement?.contains(document.activeElement)) return false
  tab.querySelector<HTMLElement>('[data-slot="tabs-trigger-close-button"] button')?.click()
  queueMicrotask(focusSelectedTab)
  return true
}
