/** Call it when another tab has been shown: what had the focus has gone with the tab before. */
export function focusSelectedTab() {
  const { activeElement, body } = document
  if (activeElement !== body && activeElement?.checkVisibility()) return
  document.querySelector<HTMLElement>('[data-component="workspace-tabs-bar"] [aria-selected="true"]')?.focus()
}
