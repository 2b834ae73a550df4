// Carries the focused text box from a draft's page to the page of its conversation. In a new text box, an input method
// would lose the first letter of a word that the user begins just then.

/** Returns the text box that the previous page has left in this moment, or a new one. */
export function takeTextBox(parent: HTMLElement) {
  const left = parent.isConnected && document.querySelector<HTMLElement>("body > [data-slot='editor']")
  const element = left || document.createElement("div")
  if (left) parent.moveBefore(left, parent.firstChild)
  else parent.prepend(element)
  return element
}

/** Call this before the text box is removed with its page. */
export function leaveTextBox(element: HTMLElement) {
  const { body, activeElement } = document
  // Safari has no "moveBefore", and in Firefox the input method loses its letters even so.
  const canMove = "moveBefore" in body && !navigator.userAgent.includes("Firefox")
  if (activeElement !== element || !canMove) return
  body.moveBefore(element, null)
  queueMicrotask(() => element.parentNode === body && element.remove())
}
