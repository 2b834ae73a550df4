// Manages the keyboard focus between this page and an embedded one. Text typed for the embedded page must not go into
// the message box.

import type { QuorvelApi } from "#common/bridge/bridge.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { OVERLAYS } from "#renderer/workbench/overlay/watch.ts"

/** The returned `setCovered` must be called with each change from the overlay watch. */
export function manageKeyboardFocus(bridge: Pick<QuorvelApi, "focusView" | "subscribeKeyboard">) {
  let isCovered = false
  /** Whether the embedded page had the focus, and the user has clicked nowhere else since. */
  let mustReturnFocus = false

  // Holds the focus while the embedded page can't have it. Keys pressed meanwhile are ignored.
  const holder = document.body.appendChild(document.createElement("div"))
  holder.tabIndex = -1
  const focusHolder = () => holder.focus({ preventScroll: true })

  function returnFocus() {
    mustReturnFocus = false
    focusHolder()
    void bridge.focusView().catch(logFailure("give the keyboard back to an embedded page"))
  }

  const stop = bridge.subscribeKeyboard((wasCovered) => {
    // What covered the embedded page may have been closed before this event arrived.
    if (wasCovered && !isCovered) return returnFocus()
    mustReturnFocus = true
    // Dialogs and menus take the focus themselves.
    if (!document.activeElement?.closest(OVERLAYS)) focusHolder()
  })

  function handleMouseDown(event: MouseEvent) {
    if (!(event.target instanceof Element) || event.target.closest(OVERLAYS)) return
    // While an image replaces the embedded page, this click was meant for that page.
    mustReturnFocus = event.target.matches("[data-native-viewport]")
    if (!mustReturnFocus) return
    event.preventDefault()
    if (isCovered) focusHolder()
    else returnFocus()
  }
  document.addEventListener("mousedown", handleMouseDown, true)

  return {
    setCovered(next: boolean) {
      isCovered = next
      if (!isCovered && mustReturnFocus) returnFocus()
    },
    stop() {
      stop()
      document.removeEventListener("mousedown", handleMouseDown, true)
      holder.remove()
    }
  }
}
