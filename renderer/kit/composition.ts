/**
 * Chromium sends no "compositionend" if Ctrl+Z or Ctrl+X removes the word that an input method is composing. This sends
 * it, as the page would wait for it forever.
 */
export function endLostCompositions() {
  let isComposing = false
  const track = ({ type }: Event) => void (isComposing = type === "compositionstart")
  addEventListener("compositionstart", track, { capture: true })
  addEventListener("compositionend", track, { capture: true })

  function endLostComposition(event: InputEvent) {
    if (!isComposing || event.isComposing) return
    event.target?.dispatchEvent(new CompositionEvent("compositionend", { bubbles: true }))
  }
  addEventListener("input", (event) => endLostComposition(event as InputEvent))
  // The LaTeX editor has an undo of its own.
  addEventListener("beforeinput", (event) => {
    if (event.defaultPrevented && event.inputType.startsWith("history")) endLostComposition(event)
  })
}
