// Keeps the keyboard focus where the user expects it while a dialog is open.

import { onCleanup, untrack } from "solid-js"
import { findNearestControl, type Place, placesOf } from "#renderer/kit/keyboard-focus.ts"

export function createDialogFocus() {
  let content: HTMLElement | undefined
  /** The element that had the focus last. */
  let lastFocused: HTMLElement | undefined
  /** Where that element stood, if it was focused by keyboard. */
  let places: readonly Place[] = []
  let isLastDisabled = false
  const focusLateFieldSoon = createDelay(focusLateField)
  const recoverSoon = createDelay(recover)

  const isFocusOnBody = () => document.activeElement === document.body
  /** The headless dialog gives the focus of a removed element to the dialog itself. */
  const isLost = () =>
    isFocusOnBody() || (document.activeElement === content && (isLastDisabled || lastFocused?.isConnected === false))
  const field = () => content?.querySelector<HTMLElement>("[autofocus]")

  function onOpenAutoFocus(event: Event) {
    if (field()) event.preventDefault()
    // The headless dialog's effect would track signals that focus listeners read, and close its focus scope.
    untrack(() => field()?.focus({ preventScroll: true }))
    focusLateFieldSoon()
  }

  /** Focuses a field that was rendered after the opening, unless the user has moved the focus meanwhile. */
  function focusLateField() {
    const focused = document.activeElement
    const isDefaultFocus =
      isFocusOnBody() || focused === content || focused?.matches('[data-slot="dialog-close-button"]')
    if (content?.isConnected && isDefaultFocus) field()?.focus({ preventScroll: true })
  }

  /**
   * If the focused element was removed, focuses the one that took its place. If it was disabled, such as a button while
   * its action runs, focuses it again once it is enabled. A dialog that is covered by another one does nothing.
   */
  function recover() {
    if (!content?.isConnected || !document.hasFocus() || !isLost()) return
    if (!content.closest("[data-dialog-layer]") || content.closest('[aria-hidden="true"], [inert]')) return
    isLastDisabled = lastFocused?.isConnected === true && lastFocused.matches(":disabled")
    const next = lastFocused?.isConnected ? lastFocused : findNearestControl(places)
    if (!isLastDisabled) next?.focus({ preventScroll: true })
    if (isFocusOnBody()) content.focus({ preventScroll: true })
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
        lastFocused = target
        const isByKeyboard = target.matches(":focus-visible")
        places = isByKeyboard ? placesOf(target).filter(({ parent }) => element.contains(parent)) : []
      })
      observer.observe(element, { childList: true, subtree: true, attributeFilter: ["disabled"] })
    }
  }
}

/** Runs `act` after the next frame and a timer, because a menu that closes returns the focus in a timer of its own. */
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
