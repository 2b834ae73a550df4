// Keeps the keyboard focus where the user expects it while a dialog is open.

import { onCleanup, untrack } from "solid-js"

export function createDialogFocus() {
  let content: HTMLElement | undefined
  const focusLateFieldSoon = createDelay(focusLateField)
  const recoverSoon = createDelay(recover)

  const onBody = () => document.activeElement === document.body
  const field = () => content?.querySelector<HTMLElement>("[autofocus]")

  function onOpenAutoFocus(event: Event) {
    if (field()) event.preventDefault()
    // We are inside the headless dialog's effect: a signal read by some focus listener would close its focus scope.
    untrack(() => field()?.focus({ preventScroll: true }))
    focusLateFieldSoon()
  }

  /** A field that was drawn after the opening still gets the focus, unless the user has chosen meanwhile. */
  function focusLateField() {
    const focused = document.activeElement
    const unchosen = onBody() || focused === content || focused?.matches('[data-slot="dialog-close-button"]')
    if (content?.isConnected && unchosen) field()?.focus({ preventScroll: true })
  }

  /** The focused element was removed. A dialog that another one covers leaves the focus alone. */
  function recover() {
    if (!content?.isConnected || !document.hasFocus() || !onBody()) return
    if (!content.closest("[data-dialog-layer]") || content.closest('[aria-hidden="true"], [inert]')) return
    content.focus({ preventScroll: true })
  }

  const observer = new MutationObserver(() => {
    if (onBody()) recoverSoon()
  })
  onCleanup(() => observer.disconnect())

  return {
    onOpenAutoFocus,
    attach(element: HTMLElement) {
      content = element
      observer.observe(element, { childList: true, subtree: true })
    }
  }
}

/** Acts after the next frame, and after a menu that has closed by then has given the focus back in a timer of its own. */
function createDelay(act: () => void) {
  let frame = 0
  let timer: number | undefined
  function cancel() {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
  }
  onCleanup(cancel)
  return () => {
    cancel()
    frame = requestAnimationFrame(() => (timer = setTimeout(act)))
  }
}
