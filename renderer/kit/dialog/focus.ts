// Keeps the keyboard focus where the user expects it while a dialog is open.

import { onCleanup, untrack } from "solid-js"

export function createDialogFocus() {
  let content: HTMLElement | undefined
  /** What had the focus last. */
  let last: HTMLElement | undefined
  let isWaiting = false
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

  /**
   * The focused element was removed, or disabled: a button that can't be pressed while its work runs gets the focus back
   * afterwards. A dialog that another one covers leaves the focus alone.
   */
  function recover() {
    const isLost = onBody() || (isWaiting && document.activeElement === content)
    if (!content?.isConnected || !document.hasFocus() || !isLost) return
    if (!content.closest("[data-dialog-layer]") || content.closest('[aria-hidden="true"], [inert]')) return
    isWaiting = last?.isConnected === true && last.matches(":disabled")
    if (!isWaiting) last?.focus({ preventScroll: true })
    if (onBody()) content.focus({ preventScroll: true })
  }

  const observer = new MutationObserver(() => {
    if (isWaiting || onBody() || document.activeElement?.matches(":disabled")) recoverSoon()
  })
  onCleanup(() => observer.disconnect())

  return {
    onOpenAutoFocus,
    attach(element: HTMLElement) {
      content = element
      element.addEventListener("focusin", ({ target }) => {
        if (target !== element && target instanceof HTMLElement) last = target
      })
      observer.observe(element, { childList: true, subtree: true, attributeFilter: ["disabled"] })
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
