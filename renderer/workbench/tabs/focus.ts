/** Call it when another tab has been shown: what had the focus has gone with the tab before. */
export function focusSelectedTab() {
  const { activeElement, body } = document
  // The dialog in which she has named a new document holds the focus until it has faded.
  if (activeElement?.closest('[role="dialog"]'))
    return activeElement.addEventListener("focusout", () => setTimeout(focusSelectedTab), { once: true })
  if (activeElement !== body && activeElement?.checkVisibility()) return
  document.querySelector<HTMLElement>('[data-component="workspace-tabs-bar"] [aria-selected="true"]')?.focus()
}
