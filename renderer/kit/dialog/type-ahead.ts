// Keeps what the user types while a dialog is loading, and enters it into the dialog's field.

import { keepOpener, rememberOpener } from "#renderer/kit/dialog/opener.ts"
import { isComposing } from "#renderer/kit/keyboard.ts"

/** Keys that act on the dialog's list instead of its text. */
const listKeys = ["ArrowUp", "ArrowDown", "Enter"]

/**
 * Moves the focus to an invisible field until the dialog, or the type-ahead of another one, takes it. It must be a real
 * field, because an input method composes only there. Escape and a press of the mouse give the focus back and call
 * `onDismiss`. `label` is for screen readers.
 */
export function createTypeAhead(label: string, onDismiss?: () => void) {
  const returnFocus = rememberOpener()
  const field = document.createElement("input")
  field.dataset["slot"] = "type-ahead"
  field.ariaLabel = label
  // Otherwise a popover would close when it loses the focus, and take the dialog that it opens with it.
  field.dataset["kbTopLayer"] = ""
  keepOpener(field, returnFocus)
  const pressed: string[] = []
  let composition: PromiseWithResolvers<void> | undefined
  let isCancelled = false

  function onKeyDown(event: KeyboardEvent) {
    if (isComposing(event) || event.ctrlKey || event.metaKey || event.altKey) return
    const { key, repeat } = event
    if (key === "Escape") {
      // The page's own handler would take this key for one in the text box, which has the focus again by then.
      event.stopPropagation()
      return dismiss()
    }
    if (key !== "Tab" && !listKeys.includes(key)) return
    event.preventDefault()
    // An Enter that is held down has opened the dialog, and must not choose anything in it.
    if (key !== "Tab" && !repeat) pressed.push(key)
  }

  /** The user goes on elsewhere, so the dialog must not appear over it. */
  function onPointerDown() {
    if (document.activeElement === field) dismiss()
  }

  field.addEventListener("compositionstart", () => (composition = Promise.withResolvers()))
  field.addEventListener("compositionend", () => composition?.resolve())
  field.addEventListener("keydown", onKeyDown)
  document.addEventListener("focusin", handOver)
  document.addEventListener("pointerdown", onPointerDown, true)
  document.body.append(field)
  field.focus({ preventScroll: true })

  function removeField() {
    document.removeEventListener("focusin", handOver)
    document.removeEventListener("pointerdown", onPointerDown, true)
    field.remove()
  }

  function handOver({ target }: FocusEvent) {
    if (target === field || !(target instanceof HTMLElement)) return
    // The text was meant for this dialog, not for the next one.
    if (target.dataset["slot"] === field.dataset["slot"]) return cancel()
    if (!target.closest("[data-dialog-layer]")) return
    removeField()
    if (!(target instanceof HTMLInputElement)) return
    // The code that has focused the dialog's field may still select its text.
    queueMicrotask(() => {
      if (field.value) document.execCommand("insertText", false, field.value)
      for (const key of pressed)
        target.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }))
    })
  }

  function cancel() {
    isCancelled = true
    const hasFocus = document.activeElement === field
    removeField()
    if (hasFocus) returnFocus()
  }

  function dismiss() {
    cancel()
    onDismiss?.()
  }

  return {
    cancel,
    isCancelled: () => isCancelled,
    /** Resolves when no word is being composed. A change of the focus would cut it off. */
    waitForComposition: async () => composition?.promise
  }
}
