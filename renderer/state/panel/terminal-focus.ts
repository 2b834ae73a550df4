/** False when that terminal is not on the page. */
export function focusTerminalById(id: string) {
  const wrapper = document.getElementById(`terminal-wrapper-${id}`)
  const terminal = wrapper?.querySelector<HTMLElement>('[data-component="terminal"]')
  if (!terminal) return false
  const input = terminal.querySelector("textarea")
  if (input) {
    input.focus()
    return true
  }
  // A terminal that has no input yet takes the focus on a press.
  terminal.focus()
  terminal.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true, cancelable: true }))
  return true
}
