// Tells the main process when the user begins to type and when the user pauses. The agent waits for a pause before it
// clicks, because a click takes the keyboard away for a moment and would break a word that an input method is composing.

import type { DesktopApi } from "#common/bridge/bridge.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"

const PAUSE_MS = 1000

/** Listens to the page until `signal` aborts. */
export function reportTyping(api: DesktopApi, signal: AbortSignal) {
  let isTyping: boolean | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  function report(next: boolean) {
    if (next === isTyping) return
    isTyping = next
    api.setTyping(next).catch(logFailure("report that the user is typing"))
  }

  function onInput(event: Event) {
    report(true)
    clearTimeout(timer)
    const isComposing = "isComposing" in event && event.isComposing
    if (!isComposing) timer = setTimeout(report, PAUSE_MS, false)
  }

  // An earlier page may have ended in the middle of a word.
  report(false)
  for (const name of ["keydown", "input", "compositionend"]) addEventListener(name, onInput, { capture: true, signal })
}
