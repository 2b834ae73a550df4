// Keeps the keyboard focus where the user expects it while a dialog is open.

import { onCleanup, untrack } from "solid-js"
import { nearest, type Place, placesOf } from "#renderer/kit/keyboard-place.ts"

export function createDialogFocus() {
  let content: HTMLElement | undefined
  /** What had the focus last. */
  let last: HTMLElement | undefined
  /** Where that stood, if the keyboard led there. */
  let places: readonly Place[] = []
  let isWaiting = false
  const focusLateFieldSoon = createDelay(focusLateField)
  const recoverSoon = createDelay(recover)

  const onBody = () => document.activeElement === document.body
  /** The headless dialog gives the focus of a removed element to the dialog itself. */
  const isLost = () => onBody() || (document.activeElement === content && (isWaiting || last?.isConnected === false))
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
   * The focused element was removed, and what stands in its place takes over. Or it was disabled: a button that can't be
   * pressed while its work runs gets the focus back afterwards. A dialog that another one covers leaves the focus alone.
   */
  function recover() {
    if (!content?.isConnected || !document.hasFocus() || !isLost()) return
    if (!content.closest("[data-dialog-layer]") || content.closest('[aria-hidden="true"], [inert]')) return
    isWaiting = last?.isConnected === true && last.matches(":disabled")
    const next = last?.isConnected ? last : nearest(places)
    if (!isWaiting) next?.focus({ preventScroll: true })
    if (onBody()) content.focus({ preventScroll: true })
  }

  const observer = new MutationObserver(() => {
    if (isLost() || document.activeElement?.matches(":disabled")) recoverSoon()
  })
  onCleanup(() => observer.disconnect())

  return {
    onOpenAutoFocus,
    attach(element: HTMLElement) {
      content = element
      element.addEventListener("focusin", ({ target }) => {
        if (target === element || !(target instanceof HTMLElement)) return
        last = target
        const isByKeyboard = target.matches(":focus-visible")
        places = isByKeyboard ? placesOf(target).filter(({ parent }) => element.contains(parent)) : []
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
