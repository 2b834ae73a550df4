/*
 * Chooses an option of a select element by its text or value and tells the page through events. An
 * exact text wins over an exact value, and that over a partial text.
 */
import type { Injected } from "#desktop/workbench/injected/contract.ts"
import { valueOf } from "#desktop/workbench/injected/research/control.ts"
import { collapseWhitespace, matches, tagOf } from "#desktop/workbench/injected/research/dom.ts"
import { findRef } from "#desktop/workbench/injected/research/refs.ts"

const select: Injected<"research-select"> = (ref, wanted) => {
  const target = findRef(ref)?.node
  if (!target) return { fault: "gone" }
  if (tagOf(target) !== "select") return { fault: "no select" }
  if (matches(target, ":disabled")) return { fault: "disabled" }

  const field = target as HTMLSelectElement
  const name = collapseWhitespace(wanted)
  const options = [...field.options].filter((option) => !option.disabled)
  // A partial match counts only if it is unique: "an" fits both "France" and "Japan", so neither
  // is chosen.
  const partialMatches = options.filter((option) => nameOf(option).includes(name))
  const option =
    options.find((each) => nameOf(each) === name) ??
    options.find(({ value }) => value === name) ??
    (partialMatches.length === 1 ? partialMatches[0] : undefined)
  // An empty name is refused, as it is contained in every text.
  if (!option || !name) return { fault: "no option", options: options.slice(0, 100).map(nameOf) }

  field.focus()
  option.selected = true
  for (const event of ["input", "change"]) field.dispatchEvent(new Event(event, { bubbles: true }))
  // Read after the events, whose handlers may have changed the selection.
  return { value: valueOf(field), isTaken: option.selected, isSubmitted: false }
}
export default select

const nameOf = ({ text }: HTMLOptionElement) => collapseWhitespace(text)
