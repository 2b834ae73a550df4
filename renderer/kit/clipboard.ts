import { createSignal, onCleanup } from "solid-js"

const COPIED_MS = 2000

/**
 * Copies text, and sets `copied` for two seconds if that has succeeded. Programs with formatted text take the markup
 * instead.
 */
export function createCopy() {
  const [copied, setCopied] = createSignal(false)
  let timer: number | undefined
  onCleanup(() => clearTimeout(timer))

  async function copy(text: string, markup?: string) {
    if (!text || !(await writeClipboard(text, markup))) return
    setCopied(true)
    clearTimeout(timer)
    timer = window.setTimeout(() => setCopied(false), COPIED_MS)
  }

  return { copied, copy }
}

/** Returns whether the text has reached the clipboard. */
export async function writeClipboard(text: string, markup?: string) {
  if (copyThroughField(text, markup)) return true
  try {
    await navigator.clipboard.writeText(text)
    return true
  } catch (error) {
    console.warn("Could not write to the clipboard", error)
    return false
  }
}

/** Needs no permission, and also works on a page that was loaded over plain HTTP. */
function copyThroughField(text: string, markup?: string) {
  const focused = document.activeElement
  const field = Object.assign(document.createElement("textarea"), { value: text, readOnly: true })
  field.style.cssText = "position: fixed; top: 0; opacity: 0; pointer-events: none"
  // Otherwise a popover would close when it loses the focus, and a dialog would take the focus back.
  field.dataset["kbTopLayer"] = ""
  field.addEventListener("copy", (event) => {
    if (!markup) return
    event.preventDefault()
    event.clipboardData?.setData("text/plain", text)
    event.clipboardData?.setData("text/html", markup)
  })
  document.body.append(field)
  field.select()
  // Without the focus, execCommand reports success but copies nothing.
  const copied = document.activeElement === field && document.execCommand("copy")
  field.remove()
  if (focused instanceof HTMLElement) focused.focus({ preventScroll: true })
  // Removing the field moves the selection without this event, and a text editor would set its cursor to the start.
  document.dispatchEvent(new Event("selectionchange"))
  return copied
}
