import { createSignal, onCleanup } from "solid-js"

const COPIED_MS = 2000

/** For a control that says for a while that it has copied, and only when it has. */
export function createCopy() {
  const [copied, setCopied] = createSignal(false)
  let timer: number | undefined
  onCleanup(() => clearTimeout(timer))

  async function copy(text: string) {
    if (!text || !(await writeClipboard(text))) return
    setCopied(true)
    clearTimeout(timer)
    timer = window.setTimeout(() => setCopied(false), COPIED_MS)
  }

  return { copied, copy }
}

/** Answers whether the text has reached the clipboard. */
export async function writeClipboard(text: string) {
  if (copyThroughField(text)) return true
  try {
    await navigator.clipboard.writeText(text)
    return true
  } catch (error) {
    console.warn("Could not write to the clipboard", error)
    return false
  }
}

/** Needs no permission, and works on a page that came over plain HTTP. */
function copyThroughField(text: string) {
  const focused = document.activeElement
  const field = Object.assign(document.createElement("textarea"), { value: text, readOnly: true })
  field.style.cssText = "position: fixed; top: 0; opacity: 0; pointer-events: none"
  // Else a popover would close as the focus leaves it, and a dialog would take it back.
  field.dataset["kbTopLayer"] = ""
  document.body.append(field)
  field.select()
  // Without the focus the command would report success for copying nothing.
  const copied = document.activeElement === field && document.execCommand("copy")
  field.remove()
  if (focused instanceof HTMLElement) focused.focus({ preventScroll: true })
  return copied
}
