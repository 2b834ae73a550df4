/** Tells whether the user has selected a tab. The tab list also does so by itself when the selected one is removed. */
export function createUserInputWatch() {
  let isRecent = false
  function recordInput(event: Event) {
    const { target } = event
    // A shortcut may close the selected tab.
    if (event instanceof KeyboardEvent && (event.ctrlKey || event.metaKey || event.altKey)) return
    // When a tab is closed, the store decides which one is selected next.
    if (target instanceof Element && target.closest('[data-slot="tabs-trigger-close-button"]')) return
    isRecent = true
    requestAnimationFrame(() => (isRecent = false))
  }
  function watch(list: HTMLElement) {
    for (const name of ["pointerdown", "click", "keydown"]) list.addEventListener(name, recordInput, true)
  }
  return { isRecent: () => isRecent, watch }
}
