/** The tab list selects another tab by itself when the selected one goes. Only what the user chooses counts. */
export function createUserGate() {
  let isOpen = false
  function open(event: Event) {
    const { target } = event
    // A shortcut may well take the selected tab away.
    if (event instanceof KeyboardEvent && (event.ctrlKey || event.metaKey || event.altKey)) return
    // The store decides which tab follows one that is closed.
    if (target instanceof Element && target.closest('[data-slot="tabs-trigger-close-button"]')) return
    isOpen = true
    requestAnimationFrame(() => (isOpen = false))
  }
  function watch(list: HTMLElement) {
    for (const name of ["pointerdown", "click", "keydown"]) list.addEventListener(name, open, true)
  }
  return { isOpen: () => isOpen, watch }
}
