// Describes the page and the target of an action for smart approval, without the values that the user has typed.

import type { Injected } from "#desktop/workbench/injected/contract.ts"
import type { SurfaceTarget } from "#desktop/workbench/injected/research/contract.ts"
import { typeOf } from "#desktop/workbench/injected/research/control.ts"
import {
  attribute,
  findAll,
  isElement,
  matches,
  readProperty,
  rectsOf,
  shownText,
  tagOf,
  withAncestors
} from "#desktop/workbench/injected/research/dom.ts"
import { findRef } from "#desktop/workbench/injected/research/refs.ts"
import { isMarkedHidden } from "#desktop/workbench/injected/research/visible.ts"

const MAX_TEXT = 2500
const MAX_LABEL = 240
const MAX_DIALOG = 400
const SEARCH_FIELD = "input[type=search], [role=searchbox]"

/**
 * Finds the target, collects the fields of its form, and describes both together with the open
 * dialogs. Without a ref it describes only the page. The identity is a string that two readings
 * can be compared by: it covers the address, target, fields and dialogs, but not the title or the
 * page's text.
 */
const browserApprovalDOM: Injected<"approval-surface"> = (ref) => {
  const found = ref === undefined ? undefined : findRef(ref)
  // A ref that is gone or hidden gives undefined, not a description of the page without a target.
  if (ref !== undefined && (!found || !isShown(found.node))) return undefined
  const fields = found ? fieldsAround(found.node) : []
  const target = found && describe(found.node, found.label, fields)
  // The digest makes the identity change when a field is edited, although the value itself is left
  // out.
  const digests = fields.map((field) => [attribute(field, "name"), attribute(field, "type"), digestOf(field)])
  const dialogs = [...findAll("dialog, [role=dialog], [role=alertdialog]")]
    .filter(isShown)
    .map((dialog) => shownText(dialog).slice(0, MAX_DIALOG))
    .join("\n")
  return {
    kind: "browser",
    identity: JSON.stringify([location.href, target, digests, dialogs]),
    title: readProperty(Document, document, "title"),
    text: shownText(readProperty(Document, document, "body")).slice(0, MAX_TEXT),
    ...(target && { target }),
    dialogs,
    sensitiveForm: fields.some(isSensitive)
  }
}
export default browserApprovalDOM

const isSensitive = (field: Element) => /^(password|file)$/.test(typeOf(field))

/**
 * Ancestors count too, because a mark on an outer element also hides what is inside it.
 */
const isShown = (element: Element) =>
  rectsOf(element).length > 0 && !withAncestors(element).some((outer) => isElement(outer) && isMarkedHidden(outer))

function describe(element: Element, refLabel: string, fields: Element[]): SurfaceTarget {
  const text = shownText(element)
  // A click on an element within a link follows the link.
  const link = withAncestors(element).find((outer) => isElement(outer) && tagOf(outer) === "a")
  // An empty attribute falls through to the next source. What the user has typed is not among the
  // sources.
  const label = attribute(element, "aria-label") || attribute(element, "placeholder") || text || refLabel
  // One sign is enough: a search field in the same form, a surrounding search region, or a search
  // word in the name. A lone button with the text "搜索" therefore counts.
  const isSearch =
    [element, ...fields].some((field) => matches(field, SEARCH_FIELD)) ||
    matches(element, "[role=search] *") ||
    /search|搜索|检索/i.test(attribute(element, "aria-label") || text)
  // The link's href property is already resolved to a full address, and an anchor without one
  // gives an empty string, which becomes undefined.
  return {
    label: label.slice(0, MAX_LABEL),
    role: attribute(element, "role") ?? (tagOf(element) === "input" ? "textbox" : tagOf(element)),
    type: attribute(element, "type") ?? undefined,
    href: (link as HTMLAnchorElement | undefined)?.href || undefined,
    search: isSearch
  }
}

function fieldsAround(element: Element) {
  // A control can belong to a form that doesn't contain it, through its form attribute, so this
  // comes before the search among the ancestors.
  const ownForm = "form" in element ? (element as HTMLInputElement).form : null
  const form = ownForm ?? withAncestors(element).find((outer) => isElement(outer) && tagOf(outer) === "form")
  if (!form) return []
  // Named controls become properties of their form, so a plain form.elements could return a field
  // with that name. The list also holds buttons and fieldsets, which are filtered out.
  const elements = readProperty(HTMLFormElement, form as HTMLFormElement, "elements")
  return [...elements].filter((field) => /^(input|textarea|select)$/.test(tagOf(field)))
}

/** Returns a hash (FNV-1a), which shows whether the value has changed without revealing it. */
function digestOf(field: Element) {
  // The fixed word means that a change in a password or file field doesn't show in the identity.
  if (isSensitive(field)) return "sensitive"
  // An empty value keeps this start value. Math.imul below stays within 32 bits, where an ordinary
  // product would lose its low digits.
  let digest = 2166136261
  for (const character of (field as HTMLInputElement).value)
    digest = Math.imul(digest ^ character.charCodeAt(0), 16777619)
  return digest
}
