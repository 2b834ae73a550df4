import type { Injected } from "#desktop/workbench/injected/contract.ts"
import { isField, typeOf, valueOf } from "#desktop/workbench/injected/research/control.ts"
import { documentOf, matches, readProperty, shownText, tagOf } from "#desktop/workbench/injected/research/dom.ts"
import { findRef } from "#desktop/workbench/injected/research/refs.ts"

/** Inputs with a picker. Typing doesn't work there, so their value is set. */
const PICKER_TYPES = /^(date|datetime-local|month|week|time|color|range)$/
const NON_TEXT_TYPES = /^(checkbox|radio|button|submit|reset|image|file|hidden)$/

const fill: Injected<"research-fill"> = (ref, wantedText) => {
  const target = findRef(ref)?.node as HTMLElement | undefined
  if (!target) return { fault: "gone" }
  if (matches(target, ":disabled, [readonly], [aria-disabled=true]")) return { fault: "disabled" }
  const isInput = tagOf(target) === "input"
  const isTextControl = isInput || tagOf(target) === "textarea"
  if ((isInput && NON_TEXT_TYPES.test(typeOf(target))) || (!isTextControl && !target.isContentEditable))
    return { fault: "no field" }

  // In a field with a single line, a line end means the Enter key.
  const text = isInput ? wantedText.replace(/\n+$/, "") : wantedText
  target.scrollIntoView({ block: "center", behavior: "instant" })
  target.focus()
  if (isInput && PICKER_TYPES.test(typeOf(target))) setValue(target as HTMLInputElement, text)
  else typeText(target, text)

  const value = isTextControl ? (target as HTMLInputElement).value : target.innerText
  if (isInput && value !== text) setValue(target as HTMLInputElement, text)
  const shown = isField(target) ? valueOf(target) : shownText(target)
  const isTaken = isTextControl ? (target as HTMLInputElement).value === text : shown.length > 0 || text === ""
  const isSubmitted = isTaken && isInput && wantedText !== text
  if (isSubmitted) pressEnter(target as HTMLInputElement)
  return { value: shown, isTaken, isSubmitted }
}
export default fill

/** Replaces the text like a user would, so that the page's event handlers run. */
function typeText(target: HTMLElement, text: string) {
  const page = documentOf(target)
  if ("select" in target) (target as HTMLInputElement).select()
  else page.getSelection()?.selectAllChildren(target)
  Document.prototype.execCommand.call(page, text ? "insertText" : "delete", false, text)
}

function setValue(target: HTMLInputElement, text: string) {
  target.value = text
  for (const name of ["input", "change"]) target.dispatchEvent(new Event(name, { bubbles: true }))
}

/**
 * Simulates the Enter key. A real key event would go to the page in which the user is typing. As browsers ignore
 * simulated keys, this also submits the form.
 */
function pressEnter(field: HTMLInputElement) {
  const enter = { key: "Enter", code: "Enter", keyCode: 13, which: 13, bubbles: true, cancelable: true, composed: true }
  const press = (type: string) => field.dispatchEvent(new KeyboardEvent(type, enter))
  const isLeftToBrowser = press("keydown") && press("keypress")
  const { form } = field
  if (isLeftToBrowser && form) {
    const fields = [...readProperty(HTMLFormElement, form, "elements")]
    const button = fields.find((element) =>
      matches(element, "button:not([type=button], [type=reset]), [type=submit], [type=image]")
    )
    if (button) (button as HTMLElement).click()
    else readProperty(HTMLFormElement, form, "requestSubmit").call(form)
  }
  press("keyup")
}
