// Keeps what the user types while a dialog is loading, and enters it into the dialog's field.

import { keepOpener, rememberOpener } from "#renderer/kit/dialog/opener.ts"
import { isComposing } from "#renderer/kit/keyboard.ts"

/**
 * Moves the focus to an invisible field until the dialog, or the type-ahead of another one, takes it. It must be a real
 * field, because an input method composes only there. Escape gives the focus back and calls `onDismiss`.
 */
export function createTypeAhead(onDismiss?: () => void) {
  const returnFocus = rememberOpener()
  const field = document.createElement("input")
  field.dataset["slot"] = "type-ahead"
  keepOpener(field, returnFocus)
  let composing: PromiseWithResolvers<void> | undefined
  let isConfirmed = false
  let isCancelled = false

  function onKeyDown(event: KeyboardEvent) {
    if (isComposing(event)) return
    if (event.key === "Enter") isConfirmed = true
    if (event.key !== "Escape") return
    // The page's own handler would take this key for one in the text box, which has the focus again by then.
    event.stopPropagation()
    cancel()
    onDismiss?.()
  }

  field.addEventListener("compositionstart", () => (composing = Promise.withResolvers()))
  field.addEventListener("compositionend", () => composing?.resolve())
  field.addEventListener("keydown", onKeyDown)
  document.addEventListener("focusin", handOver)
  document.body.append(field)
  field.focus({ preventScroll: true })

  function end() {
    document.removeEventListener("focusin", handOver)
    field.remove()
  }

  function handOver({ target }: FocusEvent) {
    if (target === field) return
    end()
    if (!(target instanceof HTMLInputElement)) return
    const isOfNextDialog = target.dataset["slot"] === field.dataset["slot"]
    if (isOfNextDialog) isCancelled = true
    else if (!target.closest("[data-dialog-layer]")) return
    // The code that has focused the dialog's field may still select its text.
    queueMicrotask(() => {
      if (field.value) document.execCommand("insertText", false, field.value)
      if (isConfirmed)
        target.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true }))
    })
  }

  function cancel() {
    isCancelled = true
    const hasFocus = document.activeElement === field
    end()
    if (hasFocus) returnFocus()
  }

  return {
    cancel,
    isCancelled: () => isCancelled,
    /** Resolves when no word is being composed. A change of the focus would cut it off. */
    composed: async () => composing?.promise
  }
}
