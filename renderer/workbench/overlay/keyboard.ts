// This page and an embedded one share a keyboard. What is typed for the embedded page must not land in the message box.

import type { QuorvelApi } from "#common/bridge.ts"
import { failed } from "#renderer/platform/failed.ts"
import { OVERLAYS } from "#renderer/workbench/overlay/watch.ts"

/** The answer takes each report of the overlay watch. */
export function keepKeyboardApart(bridge: Pick<QuorvelApi, "focusView" | "subscribeKeyboard">) {
  let isCovered = false
  /** The user was in the embedded page, and has clicked nowhere else since. */
  let isOwed = false

  // Holds the focus for a page that can't have it just now. Keys that come here do nothing.
  const holder = document.body.appendChild(document.createElement("div"))
  holder.tabIndex = -1
  holder.dataset["preventAutofocus"] = ""
  const hold = () => holder.focus({ preventScroll: true })

  function giveBack() {
    isOwed = false
    hold()
    void bridge.focusView().catch(failed("give the keyboard back to an embedded page"))
  }

  const stop = bridge.subscribeKeyboard(() => {
    isOwed = true
    // A dialog or menu has taken the focus by itself.
    if (!document.activeElement?.closest(OVERLAYS)) hold()
  })

  function notePress(event: MouseEvent) {
    if (!(event.target instanceof Element) || event.target.closest(OVERLAYS)) return
    // While a picture stands in for the embedded page, this is a click into that page.
    isOwed = event.target.matches("[data-native-viewport]")
    if (!isOwed) return
    event.preventDefault()
    if (isCovered) hold()
    else giveBack()
  }
  document.addEventListener("mousedown", notePress, true)

  return {
    report(next: boolean) {
      isCovered = next
      if (!isCovered && isOwed) giveBack()
    },
    stop() {
      stop()
      document.removeEventListener("mousedown", notePress, true)
      holder.remove()
    }
  }
}
